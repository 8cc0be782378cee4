/*
 * Checks the XML helpers, and the scan and path code built on them, with input that is odd, broken
 * or very long.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { relationshipTargets } from "./package.ts";
import { scanRunningText } from "./running-text.ts";
import { decodeXmlEntities, xmlAttributes, xmlBlockSpans, xmlText } from "./xml.ts";

const contents = (xml: string, name: string) =>
  Array.from(xmlBlockSpans(xml, name), (span) => span.inner);

// In `&amp;quot;` only `&amp;` is replaced, and the `&quot;` this leaves stays as it is. Hex
// 110000 is 1114112, one past the last Unicode code point.
test("a reference is decoded once, and one that is no character fails the read", () => {
  assert.equal(decodeXmlEntities("&amp;quot; &#38;lt; &#X1f600; &nbsp;"), "&quot; &lt; 😀 &nbsp;");
  assert.throws(() => decodeXmlEntities("&#x110000;"), /1114112/);
});

// `<cols/>` must not count as a `c`, and a closing tag may have another prefix than its start tag.
// The unquoted `x=1` is dropped.
test("elements are found under any prefix, and an empty one does not swallow the next", () => {
  const row = '<cols/><c r="A1" s="1"/><x:c r="B1"><v>c:c</v></y:c><c>unclosed';
  assert.deepEqual(contents(row, "c"), ["", "<v>c:c</v>"]);
  assert.deepEqual(
    [...xmlAttributes(` r:id="rId1" name = 'A &amp; B' x=1`)],
    [
      ["r:id", "rId1"],
      ["name", "A & B"],
    ],
  );
});

// For "up", the first ".." removes "xl" and the other two find nothing left to remove, which gives
// "a.xml".
test("relationships lead only to places inside the zip", () => {
  const xml = `<Relationships>
    <Relationship Id="up" Target="../../../a.xml"/><Relationship Id="root" Target="/b/./c.xml"/>
    <Relationship Id="near" Target="d.xml"/><Relationship Id="url" Target="FILE:///e.xml"/>
    <Relationship Id="out" Target="f.xml" TargetMode="External"/></Relationships>`;
  assert.deepEqual(Object.fromEntries(relationshipTargets(xml, "xl")), {
    up: "a.xml",
    root: "b/c.xml",
    near: "xl/d.xml",
  });
});

// A scan that went back over its text would need many minutes for each of these.
test("megabytes of unclosed tags are scanned to their end", () => {
  for (const piece of ["<", "<t ", "<t>", "<w:br ", "a:", "t", 'a="']) {
    for (const ending of ["", ">"]) {
      const xml = piece.repeat(500_000) + ending;
      assert.deepEqual(contents(xml, "t"), []);
      // Even `<t>` yields no text event, since its text counts only when a closing tag follows
      // directly.
      assert.ok([...scanRunningText(xml)].every((event) => !("text" in event)));
      assert.ok(xmlText(xml).length <= xml.length);
      assert.ok(xmlAttributes(xml).size <= 1);
    }
  }
});
