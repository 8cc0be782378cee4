import assert from "node:assert/strict";
import { test } from "node:test";
import { readableText } from "./capability-calls.ts";

test("the agent reads a file's text, and hears of a file that has none", () => {
  const resource = { uri: "drive://plan.md", mimeType: "text/markdown", text: "Sow in May" };
  const content = [
    { type: "text", text: "Found 3" },
    { type: "resource", resource },
    { type: "resource_link", uri: "drive://bed.pdf", name: "bed" },
    { type: "image", mimeType: "image/png", data: "aaaa" },
  ];
  assert.deepEqual(readableText({ content }).split("\n"), [
    "Found 3",
    "Sow in May",
    "[resource_link, not shown here: drive://bed.pdf]",
    "[image, not shown here: image/png]",
  ]);
});
