/*
 * Pins down how engine URLs are built from a base address, a folder and an id, which engine and
 * credentials a workspace gets, and which pattern a folder turns into.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { engineAddress, pathPiece, resolveWorkspaceOpencodeConnection } from "./addresses.ts";
import { externalDirectoryKey } from "./folder-pattern.ts";

test("An engine is asked at its root, and reads the folder by decoding the query twice", () => {
  const address = engineAddress("http://[::1]:4096/some/path?x=1", "/path", "/projects/50%25 off");
  assert.equal(address.origin, "http://[::1]:4096");
  assert.equal(address.pathname, "/path");
  assert.deepEqual([...address.searchParams.keys()], ["directory"]);
  // `get` undoes one layer of encoding, which leaves `%2Fprojects%2F50%2525%20off`; decoding that
  // restores the folder with its literal `%25`.
  const once = address.searchParams.get("directory") ?? "";
  assert.equal(decodeURIComponent(once), "/projects/50%25 off");
});

test("Only a project without an engine of its own is served by the server's", () => {
  const config = { opencodeBaseUrl: "http://server", opencodePassword: "s" } as ServerConfig;
  const connect = (workspace: Partial<WorkspaceInfo>) =>
    resolveWorkspaceOpencodeConnection(config, workspace as WorkspaceInfo);
  // A missing user name counts as empty, so the colon stays in front of the password.
  const servers = { baseUrl: "http://server", authHeader: `Basic ${btoa(":s")}` };
  const own = { baseUrl: "http://own", authHeader: undefined };
  assert.deepEqual(connect({ workspaceType: "local", baseUrl: " " }), servers);
  // An address of its own brings its own credentials, so the server's password isn't sent there.
  assert.deepEqual(connect({ workspaceType: "local", baseUrl: " http://own " }), own);
  assert.equal(connect({ workspaceType: "remote" }).baseUrl, "");
});

test("No id leads a call to another route", () => {
  // A URL parser also reads `%2e%2e` as "..", so its percent signs must be encoded again. The lone
  // surrogate would make `encodeURIComponent` throw if it weren't replaced first.
  for (const id of ["..", ".", "a/b", "%2e%2e", "a?b", "\ud800"]) {
    const { pathname, search } = engineAddress(
      "http://127.0.0.1",
      `/session/${pathPiece(id)}/todo`,
    );
    assert.match(pathname, /^\/session\/[^/]+\/todo$/, id);
    assert.equal(search, "");
  }
});

// A trailing space stays, since it can belong to a folder's name, while trailing separators
// collapse into one.
for (const [folder, pattern] of [
  [" C:\\projects\\site\\", "C:/projects/site/*"],
  ["/projects/site//", "/projects/site/*"],
  ["/projects/clients ", "/projects/clients /*"],
  ["/", "/*"],
  ["", "/*"],
] as const) {
  test(`The pattern of the folder "${folder}" is ${pattern}`, () => {
    assert.equal(externalDirectoryKey(folder), pattern);
  });
}
