/*
 * Checks the way from an entry in `server.json` to the registry's record and back. Building fills
 * in id, name, preset and type where the entry lacks them and drops values of the wrong kind;
 * serializing picks the fields worth storing. The tests create no files, as the paths need not
 * exist.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { workspaceIdForOmbrelay, workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { buildWorkspaceInfos, serializeWorkspaceConfigEntry } from "./entries.ts";

test("a path alone makes a project, read against the configuration's folder", async () => {
  const [workspace] = await buildWorkspaceInfos([{ path: "site" }], "/nowhere/server");
  assert.deepEqual(workspace, {
    id: workspaceIdForPath("/nowhere/server/site"),
    name: "site",
    path: "/nowhere/server/site",
    preset: "starter",
    workspaceType: "local",
  });
});

test("a remote workspace's folder stays as the other machine spells it", async () => {
  // No name is given, so it comes from the path's last segment. Windows rules split it on every
  // system: `D:\work\site` gives "site", where POSIX rules would keep the whole text.
  const entry = {
    workspaceType: "remote",
    remoteType: "ombrelay",
    path: "D:\\work\\site",
    baseUrl: "http://10.0.0.5:8787",
    ombrelayWorkspaceId: "ws_1",
    ombrelayToken: "t",
  };
  const [workspace] = await buildWorkspaceInfos([entry], "/nowhere");
  assert.deepEqual(workspace, {
    ...entry,
    id: workspaceIdForOmbrelay("http://10.0.0.5:8787", "ws_1"),
    name: "site",
    preset: "remote",
  });
});

test("values of the wrong kind, as a person may write them, are left out", async () => {
  // The number is no text, so the name falls to `displayName`, trimmed. Of the note's flag only a
  // literal `true` is taken; "yes" is not.
  const entry = {
    path: "/nowhere/site",
    name: 7,
    displayName: " Site ",
    extraFolders: "/data",
    skillButtons: [],
    repositoryNoteDismissed: "yes",
    baseUrl: null,
  };
  // The empty entry must not throw: the records are built together, and one rejection would lose
  // the whole list.
  const [workspace] = await buildWorkspaceInfos([entry, {}], "/nowhere");
  assert.ok(workspace);
  assert.equal(workspace.name, "Site");
  // Looks only at keys that the entry had, so the derived id, preset and type don't show up. Their
  // order is the record's, not the entry's.
  assert.deepEqual(
    Object.keys(workspace).filter((key) => key in entry),
    ["name", "path", "displayName"],
  );
});

test("the file keeps a workspace's settings, and of a project's engine nothing", async () => {
  const settings = {
    extraFolders: ["/data"],
    skillButtons: ["review"],
    repositoryNoteDismissed: true,
  };
  const engine = {
    baseUrl: "http://127.0.0.1:4096",
    directory: "/srv/site",
    opencodeUsername: "u",
    opencodePassword: "p",
  };
  const entries = [
    { id: "ws_kept", path: "/nowhere/site", name: "Site", preset: "starter", ...settings },
    { id: "ws_remote", path: "", name: "There", preset: "remote", workspaceType: "remote" },
  ];
  const workspaces = await buildWorkspaceInfos(
    entries.map((entry) => ({ ...entry, ...engine })),
    "/nowhere",
  );
  // `missing` describes the running server's view of the disk, so it is added here to show that
  // the file doesn't get it.
  const [project, remote] = workspaces
    .map((workspace): typeof workspace => ({ ...workspace, missing: true }))
    .map(serializeWorkspaceConfigEntry);
  // The type is written out even though the entry left it to the default.
  assert.deepEqual(project, { ...entries[0], workspaceType: "local" });
  assert.deepEqual(remote, { ...entries[1], ...engine });
});
