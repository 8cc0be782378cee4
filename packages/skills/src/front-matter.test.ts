/*
 * Checks front matter on its way between text and values: parsed, built, and changed in place.
 * Some parsing cases hold lines that YAML refuses, which are quoted and parsed a second time.
 * Blocks that stay faulty must throw with a position counted in the whole file.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { buildFrontmatter, changeFrontmatter, parseFrontmatter } from "./front-matter.ts";

test("the block at the start of a file is parted from its text", () => {
  for (const { text, data, body } of [
    { text: "---\nname: a\n---\nHi", data: { name: "a" }, body: "Hi" },
    { text: "\uFEFF---\r\nname: a\r\n---\r\n\r\nHi", data: { name: "a" }, body: "\r\nHi" },
    { text: "---\n# nothing yet\n---\nHi", data: {}, body: "Hi" },
    // A template's placeholder is a map whose key is a map.
    { text: "---\nname: {{ it }}\n---\nHi", data: { name: {} }, body: "Hi" },
    { text: "Hi\n---\nname: a\n---\n", data: {}, body: "Hi\n---\nname: a\n---\n" },
    // What follows the dashes is never taken for a language.
    { text: "---js\nname: a\n---\n", data: {}, body: "---js\nname: a\n---\n" },
    {
      text: "---\r\nhint: [a] [b]\r\ndescription: Use it: when\r\ntools: [a, b]\r\n---\r\nHi",
      data: { hint: "[a] [b]", description: "Use it: when", tools: ["a", "b"] },
      body: "Hi",
    },
    {
      text: "---\ndescription: Use it when\n  asked: so\n\n  or not\nwhen:\n  Asked\n  now: it\n---\nHi",
      data: { description: "Use it when asked: so or not", when: "Asked now: it" },
      body: "Hi",
    },
    {
      text: "---\nnote: |\n  Use it: when: so\nargs:\n- name: a\n  hint: A zone (as: b)\n---\nHi",
      data: { note: "Use it: when: so\n", args: [{ name: "a", hint: "A zone (as: b)" }] },
      body: "Hi",
    },
    // Text between two horizontal rules is not front matter, and must survive a save.
    { text: "---\nOur rules\n---\nHi", data: {}, body: "---\nOur rules\n---\nHi" },
  ]) {
    // Without a mapping, the body is the whole text with its dashes.
    assert.deepEqual(parseFrontmatter(text), { data, body }, JSON.stringify(text));
  }
  for (const [block, fault] of [
    ["name: a\nname: b", /unique at line 3, column 1/],
    ["tools:\n  read: 1\n  read: 2", /unique at line 4, column 3/],
    ["name: a\n: b: c\n  d", /at line 3, column/],
  ] as const) {
    assert.throws(() => parseFrontmatter(`---\n${block}\n---\n`), fault);
  }
  // The keys and line breaks come to about 80,000 characters, and the length is checked before any
  // parsing.
  const keys = Array.from({ length: 9000 }, (_, at) => `a${at}: 1`).join("\n");
  assert.throws(() => parseFrontmatter(`---\n${keys}\n---\n`), /longer than 64 KiB/);
});

test("what is built reads back the same", () => {
  const data = { name: "a", description: `Says: "hi"\nand # more ${"long ".repeat(40)}`, n: null };
  assert.deepEqual(parseFrontmatter(`${buildFrontmatter(data)}Hi`), { data, body: "Hi" });
});

test("a change leaves every other key as its author wrote it", () => {
  const text =
    "---\n# ours\ntitle: 'T'\nversion: 1.10\nid: 12345678901234567890\ntags: [a, b]\nmodel:\n---\nHi";
  // The new title keeps the single quotes, since the existing node gets the value and isn't
  // replaced. The `id` is larger than a number can hold exactly; its digits survive because
  // integers are read as BigInt here.
  assert.equal(
    changeFrontmatter(text, { title: "U", model: undefined, name: "a" }),
    "---\n# ours\ntitle: 'U'\nversion: 1.10\nid: 12345678901234567890\ntags: [a, b]\nname: a\n---\n",
  );
  // Only the front matter comes back, so a caller has to add the body `Hi` itself.
  assert.equal(changeFrontmatter("Hi", { name: "a" }), "---\nname: a\n---\n");
});
