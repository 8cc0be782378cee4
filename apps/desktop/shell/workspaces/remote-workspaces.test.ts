import assert from "node:assert/strict";
import { test } from "node:test";
import { workspaceIdForRemote } from "@ombrelay/foundation/workspaces/ids";
import { createDesktop } from "./testing/desktop.ts";

const baseUrl = "https://far.example";

test("a server's workspace is discovered with its tokens, and a failure stores nothing", async (t) => {
  const items = [
    { id: "a", path: "/data/a" },
    { id: "b", name: "Books" },
  ];
  const requests: unknown[] = [];
  const { call } = await createDesktop(t, {
    async fetch(address, init) {
      requests.push({ address, ...init });
      return new Headers(init.headers).has("authorization")
        ? Response.json({ items, activeId: "b" })
        : new Response(null, { status: 401, statusText: "Unauthorized" });
    },
  });
  const input = { baseUrl: `${baseUrl}/`, ombrelayToken: "T", ombrelayHostToken: "H" };
  for (const [change, message] of [
    [{ ombrelayToken: " " }, /workspace discovery failed \(401 Unauthorized\)$/],
    [{ directory: " /data " }, /server has no workspace matching \/data\.$/],
    [{ baseUrl: "ftp://far.example" }, /^baseUrl must start with/],
  ] as const) {
    await assert.rejects(call("workspaceCreateRemote", { ...input, ...change }), { message });
  }
  assert.deepEqual((await call("workspaceBootstrap")).workspaces, []);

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

test("a changed address moves a server's entry and its selection; an engine's keeps its id", async (t) => {
  const { call } = await createDesktop(t);
  await call("workspaceCreateRemote", { baseUrl: `${baseUrl}/workspace/abc/`, ombrelayToken: "T" });
  await call("workspaceCreateRemote", { baseUrl, remoteType: "opencode", directory: "/one" });
  const engine = workspaceIdForRemote(baseUrl, "/one");
  await call("workspaceSetSelected", "rem_abc");
  await call("workspaceUpdateRemote", { workspaceId: engine, id: "other", directory: "/two" });
  const moved = { workspaceId: "rem_abc", ombrelayHostUrl: `${baseUrl}/w/xyz` };
  assert.partialDeepStrictEqual(await call("workspaceUpdateRemote", moved), {
    selectedId: "rem_xyz",
    workspaces: [
      { id: "rem_xyz", ombrelayHostUrl: baseUrl, ombrelayWorkspaceId: "xyz", ombrelayToken: "T" },
      { id: engine, remoteType: "opencode", path: "/one", directory: "/two" },
    ],
  });
});
