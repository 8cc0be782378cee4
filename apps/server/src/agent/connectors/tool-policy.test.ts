/*
 * Checks which of three tool ids a configuration denies to the agent "me", and then the wildcard
 * matching on which that decision rests. Both parts are tables in which each row becomes a test.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openCodeWildcardMatch } from "../../core/engine-client/wildcards.ts";
import { deniedToolIds } from "./tool-policy.ts";

// In the first case `a_*` denies all three ids, then `a_x` and the "*" inside `a_y` allow two
// again, while "rm *" has no say. In the last, "never" isn't an action, which voids the whole
// permission object, including its valid denial of `a_y`.
for (const { promise, config, denied } of [
  {
    promise: "the last rule that is about a whole tool decides",
    config: {
      permission: { "a_*": "deny", a_x: "allow", a_y: { "*": "allow", "rm *": "deny" } },
    },
    denied: ["a_z"],
  },
  {
    promise: "no list of tools undoes a permission",
    config: { permission: { a_x: "deny" }, tools: { a_x: true, a_y: false } },
    denied: ["a_x", "a_y"],
  },
  {
    promise: "the agent's own rules come last",
    config: {
      permission: "deny",
      agent: { me: { tools: { a_x: true } }, other: { permission: "allow" } },
      mode: { me: { permission: { a_y: "allow" } } },
    },
    denied: ["a_z"],
  },
  {
    promise: "rules that the engine wouldn't take deny nothing",
    config: { permission: { a_x: "never", a_y: "deny" }, tools: { a_z: "deny" } },
    denied: [],
  },
]) {
  test(promise, () => {
    assert.deepEqual(deniedToolIds(config, "me", ["a_x", "a_y", "a_z"]), denied);
  });
}

// A pattern ending in " *" also matches the bare command, yet not a longer word such as "lsof".
// "?" stands for one character and "." only for itself. Letter case and the kind of slash are
// ignored on win32, not on linux.
for (const { text, pattern, platform = "linux", matches } of [
  { text: "brivane-cloud_search", pattern: "brivane-cloud_*", matches: true },
  { text: "ls", pattern: "ls *", matches: true },
  { text: "ls -a\n/b", pattern: "ls *", matches: true },
  { text: "lsof", pattern: "ls *", matches: false },
  { text: "a.b", pattern: "a?b", matches: true },
  { text: "axb", pattern: "a.b", matches: false },
  { text: "C:\\Projects\\a", pattern: "c:/projects/*", platform: "win32", matches: true },
  { text: "Bash", pattern: "bash", matches: false },
] as const) {
  test(`"${pattern}" ${matches ? "is" : "isn't"} true of ${JSON.stringify(text)}`, () => {
    assert.equal(openCodeWildcardMatch(text, pattern, platform), matches);
  });
}
