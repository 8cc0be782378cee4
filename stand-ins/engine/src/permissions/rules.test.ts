/*
 * Checks wildcard matching through a table of patterns, and then how a list of rules judges calls
 * and leaves out whole tools. The second test builds its rules from a configuration block, so it
 * also covers the order in which `rulesOf` lays them out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { actionFor, isLeftOut, rulesOf, wildcardMatches } from "./rules.ts";

for (const { pattern, text, platform, matches } of [
  { pattern: "*", text: "", matches: true },
  { pattern: "/home/a/*", text: "/home/a/b/c.txt", matches: true },
  { pattern: "/home/a/*", text: "/home/ab", matches: false },
  { pattern: "C:\\projects\\*", text: "C:/projects/a", matches: true },
  { pattern: "git status *", text: "git status", matches: true },
  { pattern: "git status *", text: "git statuses", matches: false },
  { pattern: "?.txt", text: "ab.txt", matches: false },
  { pattern: "*a*b", text: "xaxbxab", matches: true },
  { pattern: "(a|b)", text: "a", matches: false },
  { pattern: "/Home/*", text: "/home/a", platform: "win32" as const, matches: true },
  { pattern: "/Home/*", text: "/home/a", platform: "linux" as const, matches: false },
]) {
  // Rows without a platform pass undefined, so the default `process.platform` applies and their
  // result has to hold on whichever system runs the tests.
  test(`${pattern} ${matches ? "covers" : "leaves out"} "${text}" on ${platform ?? "any system"}`, () => {
    assert.equal(wildcardMatches(pattern, text, platform), matches);
  });
}

test("the last rule that matches decides, and a tool goes only when all of it is denied last", () => {
  const rules = rulesOf({
    "*": "allow",
    "docs_*": "ask",
    docs_delete: "deny",
    edit: { "*": "deny", "notes/*": "allow" },
    web: { "*": "allow", "secret/*": "deny" },
  });
  const actions = [
    actionFor(rules, "bash", "ls"),
    actionFor(rules, "docs_read", "*"),
    actionFor(rules, "edit", "src/a"),
    actionFor(rules, "edit", "notes/a"),
    actionFor([], "bash", "ls"),
  ];
  assert.deepEqual(actions, ["allow", "ask", "deny", "allow", "ask"]);
  const leftOut = ["bash", "docs_read", "docs_delete", "edit", "web"].filter((tool) =>
    isLeftOut(rules, tool),
  );
  assert.deepEqual(leftOut, ["docs_delete"]);
});
