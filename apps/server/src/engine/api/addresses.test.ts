/*
 * Checks the URLs for calls to the engine and the patterns made from folders, with inputs that
 * could change the route or lose characters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { engineAddress, pathPiece } from "./addresses.ts";
import { externalDirectoryKey } from "./folder-pattern.ts";

test("An engine is asked at its root, and reads the folder by decoding the query twice", () => {
  const address = engineAddress("http://[::1]:4096/some/path?x=1", "/path", "/work/50%25 off");
  assert.equal(address.origin, "http://[::1]:4096");
  assert.equal(address.pathname, "/path");
  assert.deepEqual([...address.searchParams.keys()], ["directory"]);
  // `get` decodes once by itself. One more decoding must give `50%25`, not `50%`, so the folder is
  // encoded twice.
  const once = address.searchParams.get("directory") ?? "";
  assert.equal(decodeURIComponent(once), "/work/50%25 off");
});

test("No id leads a call to another route", () => {
  // URL parsing takes `%2e%2e` for `..` and would climb a level, and `encodeURIComponent` throws
  // on the lone surrogate.
  for (const id of ["..", ".", "a/b", "%2e%2e", "a?b", "\ud800"]) {
    const { pathname, search } = engineAddress(
      "http://127.0.0.1",
      `/session/${pathPiece(id)}/todo`,
    );
    assert.match(pathname, /^\/session\/[^/]+\/todo$/, id);
    assert.equal(search, "");
  }
});

for (const [folder, pattern] of [
  [" C:\\work\\site\\ ", "C:/work/site/*"],
  ["/work/site//", "/work/site/*"],
  ["/", "/*"],
  ["", "/*"],
] as const) {
  test(`The pattern of the folder "${folder}" is ${pattern}`, () => {
    assert.equal(externalDirectoryKey(folder), pattern);
  });
}
