/*
 * Checks that takeToken removes just the token from a fragment, and that an id written by the path
 * tag is read back unchanged by workspaceIn.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { path, takeToken, workspaceIn } from "./address.ts";

for (const { fragment, token, rest } of [
  { fragment: "#token=abc", token: "abc", rest: "" },
  { fragment: "#at=a%20b&token=%20abc%20&plain", token: "abc", rest: "at=a%20b&plain" },
  { fragment: "#token=%20", token: "", rest: "" },
  { fragment: "#mytoken=abc", token: "", rest: "mytoken=abc" },
  { fragment: "", token: "", rest: "" },
]) {
  test(`"${fragment}" holds ${token || "no token"} and leaves "${rest}"`, () => {
    assert.deepEqual(takeToken(fragment), { token, rest });
  });
}

test("a workspace id survives its way through the address", () => {
  // The id is written as a%2Fb%20c, so its slash doesn't split the segment.
  assert.equal(workspaceIn(path`/w/${"a/b c"}/ui`), "a/b c");
  assert.equal(workspaceIn("/ui"), undefined);
});
