/*
 * Checks how wildcard patterns match, how an ordered rule list yields one action, and when a tool
 * is withheld from the model. The cases pass literal rules to pure functions, and the platform is
 * an argument where letter case matters, so both behaviours can be tested on one machine.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ruleAction, toolLeftOut } from "./permission-rules.ts";
import { wildcardMatches } from "./wildcards.ts";

for (const { text, pattern, matches } of [
  { text: "C:\\a\\b.txt", pattern: "C:/a/*", matches: true },
  { text: "/a/b/c", pattern: "/a*c", matches: true },
  { text: "/a/b", pattern: "/a/?", matches: true },
  { text: "/a/", pattern: "/a/?", matches: false },
  { text: "axtxt", pattern: "a.txt", matches: false },
  { text: "/a/b", pattern: "/a", matches: false },
  { text: "", pattern: "**", matches: true },
]) {
  test(`${pattern} ${matches ? "matches" : "doesn't match"} "${text}"`, () => {
    assert.equal(wildcardMatches(text, pattern), matches);
  });
}

test("a pattern of many wildcards is judged at once", { timeout: 60_000 }, () => {
  // The text holds no "b", so this must fail. The matcher returns just to its latest "*", which
  // bounds the work; trying every split among 200 stars would outlast the timeout.
  assert.ok(!wildcardMatches("a".repeat(2_000), `${"*a".repeat(200)}b`));
});

test("the last rule that matches decides, and none asks", () => {
  const all = { permission: "*", pattern: "*", action: "allow" };
  const folder = { permission: "read", pattern: "/secret/*", action: "deny" };
  assert.equal(ruleAction([], "read", "/secret/x"), "ask");
  assert.equal(ruleAction([all, folder], "read", "/secret/x"), "deny");
  assert.equal(ruleAction([all, folder], "read", "/x"), "allow");
  assert.equal(ruleAction([folder, all], "read", "/secret/x"), "allow");
});

test("on Windows a change of letter case doesn't get a file past its rule", () => {
  const rules = [
    { permission: "read", pattern: "*", action: "allow" },
    { permission: "read", pattern: "*.env", action: "ask" },
  ];
  assert.equal(ruleAction(rules, "read", "C:\\plans\\KEYS.ENV", "win32"), "ask");
  assert.equal(ruleAction(rules, "read", "/plans/KEYS.ENV", "linux"), "allow");
});

test("a tool is left out only when its last rule denies everything", () => {
  const leftOut = (block: unknown) => toolLeftOut(block, "web_open");
  assert.ok(leftOut({ "web_*": "deny" }));
  assert.ok(!leftOut({ "web_*": { "*": "deny", "example.com": "allow" } }));
  // Key order counts: "*" also matches web_open, so the list ends in ["*", "ask"] and the earlier
  // deny loses.
  assert.ok(!leftOut({ "web_*": "deny", "*": "ask" }));
  // A block that isn't a record yields no rules, so there is no last one to deny.
  assert.ok(!leftOut("deny"));
});
