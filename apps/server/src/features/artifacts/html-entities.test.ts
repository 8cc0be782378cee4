/*
 * Runs each written form through decodeHtmlEntities as text and as an attribute's value.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decodeHtmlEntities } from "./html-entities.ts";

test("character references are decoded once, and more carefully in an attribute", () => {
  // A row without a third item expects the same result in both. "&amp;lt;" must stop at "&lt;",
  // since a second pass would give "<".
  for (const [written, inText, inAttribute = inText] of [
    ["&amp;lt;", "&lt;"],
    ["&copy2024 &notit;", "©2024 ¬it;", "&copy2024 &notit;"],
    ["?a=1&copy=2", "?a=1©=2", "?a=1&copy=2"],
    ["&notin; &hellip &Amp;", "∉ &hellip &Amp;"],
    ["&#128;&#38x&#0;&#xD800;&#99999999999999999999;&#x;", "€&x\ufffd\ufffd\ufffd&#x;"],
  ] as [string, string, string?][]) {
    assert.equal(decodeHtmlEntities(written), inText);
    assert.equal(decodeHtmlEntities(written, { attribute: true }), inAttribute);
  }
});
