/*
 * Patches and reads a project's config through its routes, as the desktop's window would. `read`
 * shows what was stored, while `left` shows the newest audit entry and the reload events since its
 * last call, so the place of each `left` decides which patches it covers.
 */
import assert from "node:assert/strict";
import { basename } from "node:path";
import { test } from "node:test";
import { writeRuntimePublishPermission } from "../core/state/app-rows.ts";
import { hasOmbrelayWorkspaceConfig } from "../core/state/settings-documents.ts";
import { runProjectServer } from "./testing/project-server.ts";

test("a project's first read makes its settings, a remote workspace's makes none", async (t) => {
  const { config, site, ask, read, write } = await runProjectServer(t);
  // Written through the project but expected below in the remote workspace's answer too, since
  // this setting belongs to the app and not to one folder.
  await write("PATCH config", { ombrelay: { brivaneOrgId: "org-1" } });
  config.workspaces.push({
    id: "rem_1",
    name: "Far",
    path: "/far",
    preset: "remote",
    workspaceType: "remote",
  });
  const { ombrelay, updatedAt } = (await read("GET config")).body;
  assert.equal(typeof updatedAt, "number");
  const { workspace, ...others } = ombrelay as Record<string, unknown>;
  assert.deepEqual(others, { version: 1, reload: null, brivaneOrgId: "org-1" });
  assert.partialDeepStrictEqual(workspace, { name: basename(site), preset: "starter" });

  const { body: far } = await ask("GET /workspace/rem_1/config");
  // No audit entry exists for the remote workspace, hence the null.
  assert.deepEqual(far, { opencode: {}, ombrelay: { brivaneOrgId: "org-1" }, updatedAt: null });
  assert.equal(await hasOmbrelayWorkspaceConfig(config, "rem_1"), false);
});

test("a patch changes the keys it names, and asks for a reload when the engine must know", async (t) => {
  const { config, read, write, left } = await runProjectServer(t);
  const opencode = async () => (await read("GET config")).body["opencode"];
  const patch = (opencode: object) => write("PATCH config", { opencode });
  const rules = { "/docs/*": "allow" };
  const models = { models: { "m-1": {} } };
  await patch({ plugin: ["a"], mcp: { notes: {} }, permission: { external_directory: rules } });
  await patch({ provider: { brivane: models }, plugin: "not a list", mcp: { mail: {} } });
  const permission = { external_directory: rules };
  // `mcp` was replaced whole, so `notes` is gone. `permission` stayed because the second patch
  // doesn't name it, and the `plugin` that is no list has left none.
  const stored = { mcp: { mail: {} }, permission, provider: { brivane: models } };
  assert.deepEqual(await opencode(), stored);
  assert.partialDeepStrictEqual(await left(), [
    "Patched workspace config",
    { type: "config", action: "updated" },
  ]);

  // This route must not change what the agent may do without asking.
  await patch({ provider: {}, permission: { publish: "deny" } });
  // The same models once more. Neither this patch nor the one before changes the record, so `left`
  // finds an audit entry but no reload event.
  await patch({ provider: { brivane: models } });
  assert.deepEqual(await opencode(), stored);
  assert.deepEqual(await left(), ["Patched workspace config"]);

  // Puts a second permission beside the folders, to show that a null for the folders removes them
  // and leaves `publish` alone.
  await writeRuntimePublishPermission(config, "ask");
  await patch({ permission: { external_directory: null } });
  assert.deepEqual(await opencode(), { ...stored, permission: { publish: "ask" } });
});

test("the member is never asked about a patch that is refused anyway", async (t) => {
  // With nobody to reply within a millisecond, a patch that gets as far as the approval ends as
  // "write_denied". The last row proves that this happens to a valid patch, so "invalid_payload"
  // in the others means that they were refused before the question.
  const { write } = await runProjectServer(t, {
    options: { approvalMode: "manual", approvalTimeoutMs: 1 },
  });
  // An "invalid_payload" shows that the patch was refused before the approval, which nobody
  // answers here and which times out after a millisecond. The last row is a valid patch and does
  // get that far, hence its "write_denied".
  for (const [patch, code] of [
    [{}, "invalid_payload"],
    [{ opencode: null, ombrelay: "" }, "invalid_payload"],
    [{ opencode: { provider: { other: {} } } }, "invalid_payload"],
    [{ opencode: { plugin: [] } }, "write_denied"],
  ] as const) {
    assert.equal((await write("PATCH config", patch)).body["code"], code);
  }
});
