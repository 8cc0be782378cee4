/*
 * Runs the calls for remote workspaces on a test desktop and compares the lists they return. Where
 * a server has to answer, a stubbed fetch plays it; the other tests name an engine or put the
 * workspace's id in the address, so nothing has to be discovered. The tests cover discovery, paths
 * shared with local projects, ids that clash between servers, and addresses that change. Within a
 * test the calls build on each other's stored entries, so their order matters.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { workspaceIdForRemote } from "@ombrelay/foundation/workspaces/ids";
import { createDesktop, put } from "./testing/desktop.ts";

const baseUrl = "https://far.example";

test("a server's workspace is discovered with its tokens, and a failure stores nothing", async (t) => {
  const items = [
    { id: "a", path: "/data/a" },
    { id: "b", name: "Books" },
  ];
  const requests: unknown[] = [];
  // Without an Authorization header the stub refuses, and the message in its body must come back
  // as the error's cause.
  const { call } = await createDesktop(t, {
    async fetch(address, init) {
      requests.push({ address, ...init });
      return new Headers(init.headers).has("authorization")
        ? Response.json({ items, activeId: "b" })
        : Response.json({ message: "Ask Ada" }, { status: 401, statusText: "Unauthorized" });
    },
  });
  const input = { baseUrl: `${baseUrl}/`, ombrelayToken: "T", ombrelayHostToken: "H" };
  // Each input fails at a later or earlier step: the blank token at the server's refusal, the
  // directory when no item matches, and the ftp address before a request is made.
  for (const [change, message, cause] of [
    [{ ombrelayToken: " " }, /workspace discovery failed \(401 Unauthorized\)$/, "Ask Ada"],
    [{ directory: " /data " }, /server has no workspace matching \/data\.$/],
    [{ baseUrl: "ftp://far.example" }, /^baseUrl must start with/],
  ] as const) {
    const refused = call("workspaceCreateRemote", { ...input, ...change });
    await assert.rejects(refused, cause ? { message, cause } : { message });
  }
  assert.deepEqual((await call("workspaceBootstrap")).workspaces, []);

  // No directory is given and the answer names "b" as active, so the second item is taken and not
  // the first. The slash at the end of the address is gone from the stored one.
  assert.partialDeepStrictEqual(await call("workspaceCreateRemote", input), {
    selectedId: "rem_b",
    watchedId: null,
    workspaces: [{ id: "rem_b", name: "Books", baseUrl, preset: "remote", ombrelayToken: "T" }],
  });
  assert.partialDeepStrictEqual(requests.at(-1), {
    address: `${baseUrl}/workspaces`,
    headers: { Authorization: "Bearer T", "X-Ombrelay-Host-Token": "H" },
    credentials: "omit",
  });
});

test("a project here and a remote workspace may have one path", async (t) => {
  const { home, roots, store, call } = await createDesktop(t);
  const [made, added] = [join(home, "made"), join(home, "added")];
  for (const directory of [made, added]) {
    const input = { baseUrl, directory, remoteType: "opencode", displayName: " " };
    await call("workspaceCreateRemote", input);
  }
  // The server's folder has the same path as a stored remote entry. It is still adopted, because a
  // remote path says nothing about a folder here.
  await put(roots.server.configFile, { workspaces: [{ id: "ws_made", path: made }] });
  assert.equal(await store.adoptServerFolders(), 1);
  const { workspaces } = await call("workspaceCreate", { folderPath: added });
  assert.deepEqual(
    workspaces.map(({ name }) => name),
    ["Remote workspace", "Remote workspace", "made", "added"],
  );
});

test("a second server's folder of the same path replaces the first one only when that is gone", async (t) => {
  // The addresses that answer. The first create needs none of them, since /w/abc carries the id.
  // The second finds rem_abc taken and asks the first server: an empty list is answer enough to
  // refuse, and once the set is cleared the entry is replaced.
  const running = new Set(["http://one:1/workspaces"]);
  const { call } = await createDesktop(t, {
    async fetch(address) {
      if (running.has(address)) return Response.json({ items: [] });
      throw new Error("no answer");
    },
  });
  await call("workspaceCreateRemote", { baseUrl: "http://one:1/w/abc" });
  const second = { baseUrl: "http://two:2/w/abc" };
  await assert.rejects(call("workspaceCreateRemote", second), { message: /at http:\/\/one:1\./ });
  running.clear();
  const { workspaces } = await call("workspaceCreateRemote", second);
  assert.deepEqual(
    workspaces.map((entry) => entry.baseUrl),
    ["http://two:2"],
  );
});

test("a changed address moves a server's entry and its selection; an engine's keeps its id", async (t) => {
  const { call } = await createDesktop(t);
  await call("workspaceCreateRemote", { baseUrl: `${baseUrl}/workspace/abc/`, ombrelayToken: "T" });
  await call("workspaceCreateRemote", { baseUrl, remoteType: "opencode", directory: "/one" });
  // The id made from the first directory. The update below sends another id and directory, and the
  // entry must still be found under this one.
  const engine = workspaceIdForRemote(baseUrl, "/one");
  await call("workspaceSetSelected", "rem_abc");
  await call("workspaceUpdateRemote", { workspaceId: engine, id: "other", directory: "/two" });
  const newHost = "http://new.example:1";
  // A bare new host carries no workspace id, so the stored "abc" is kept and the entry stays
  // rem_abc.
  for (const [address, message] of [
    [newHost, undefined],
    ["new.example:2", /^baseUrl must start with/],
  ] as const) {
    const changed = call("workspaceUpdateRemote", { workspaceId: "rem_abc", baseUrl: address });
    if (message) await assert.rejects(changed, { message });
    else assert.equal((await changed).workspaces[0]?.ombrelayHostUrl, newHost);
  }
  // This address does carry an id. It wins over the stored "abc", so the entry becomes rem_xyz and
  // the selection follows.
  const moved = { workspaceId: "rem_abc", ombrelayHostUrl: `${baseUrl}/w/xyz` };
  assert.partialDeepStrictEqual(await call("workspaceUpdateRemote", moved), {
    selectedId: "rem_xyz",
    workspaces: [
      { id: "rem_xyz", ombrelayHostUrl: baseUrl, ombrelayWorkspaceId: "xyz", ombrelayToken: "T" },
      { id: engine, remoteType: "opencode", path: "/one", directory: "/two" },
    ],
  });
});
