/*
 * Checks which folder the boot starts, with which others and how long a wait, and what it does
 * when a start fails. `createBoot` sets up a workspace list on disk and a runtime manager that
 * records each start instead of running one. Its clock moves only when an engine is started, so
 * the waits come out exact.
 */
import assert from "node:assert/strict";
import { mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { type TestContext, test } from "node:test";
import { createDesktop, put } from "../workspaces/testing/desktop.ts";
import { createRuntimeBoot, START_WAIT_MS } from "./boot.ts";
import { IDLE_ENGINE_INFO, IDLE_OMBRELAY_SERVER_INFO } from "./records.ts";
import { createRuntimeConfigGate, createSetupStateStore } from "./setup-state.ts";

const READY = { ...IDLE_OMBRELAY_SERVER_INFO, running: true, baseUrl: "url", clientToken: "T" };

/** Each id is a folder too: "gone" is missing, "far" is remote, and "bad" and "slow" don't start. */
async function createBoot(t: TestContext, ids: string[], selectedId: string, server = READY) {
  const { home, roots, store } = await createDesktop(t);
  const workspaces = ids.map((id) => ({
    id,
    path: join(home, id),
    workspaceType: id === "far" ? "remote" : "local",
  }));
  for (const { id, path } of workspaces) if (id !== "gone") await mkdir(path);
  await put(roots.desktop.workspacesFile, { selectedId, workspaces });

  const starts: string[] = [];
  let time = 0;
  const gate = createRuntimeConfigGate();
  const boot = createRuntimeBoot({
    roots,
    workspaceStore: store,
    setupStateStore: createSetupStateStore(),
    runtimeConfigGate: gate,
    now: () => time,
    runtimeManager: {
      async engineStart(root, { workspacePaths = [], engineFirstAnswerWaitMs = 0 } = {}) {
        const [name, ...served] = [root, ...workspacePaths].map((path) => basename(path));
        starts.push(`${name} of ${served} for ${engineFirstAnswerWaitMs / 60_000} min`);
        // A start takes one minute, failed or not, which leaves a fallback 29 of the 30. "slow"
        // uses up the whole wait, so no fallback may follow.
        time += name === "slow" ? START_WAIT_MS : 60_000;
        if (/^bad|^slow/.test(name ?? "")) throw new Error(`${name} failed`);
        return IDLE_ENGINE_INFO;
      },
      ombrelayServerInfo: async () => server,
      async ombrelayServerRestart() {
        starts.push("no folder");
        return server;
      },
    },
  });
  return { roots, store, gate, starts, boot };
}

// With "bad", "gone" and "a" and no selection, the first entry is tried. After its failure "gone"
// is passed over as unreachable, and "a" starts at the head of the list with the failed project
// still in it. Only one fallback is tried: after "bad2" fails, "a" gets no turn. When no folder
// can be reached, the selected one is started all the same.
for (const { ids, selected, starts, booted = null, fails } of [
  { ids: ["a", "far", "b"], selected: "b", starts: ["b of a,b for 30 min"], booted: "b" },
  { ids: [], selected: "", starts: ["no folder"] },
  { ids: ["a"], selected: "unknown", starts: ["no folder"] },
  { ids: ["a", "far"], selected: "far", starts: ["no folder"] },
  { ids: ["far", "gone", "a"], selected: "gone", starts: ["a of gone,a for 30 min"], booted: "a" },
  { ids: ["gone"], selected: "gone", starts: ["gone of gone for 30 min"], booted: "gone" },
  {
    ids: ["bad", "gone", "a"],
    selected: "",
    starts: ["bad of bad,gone,a for 30 min", "a of a,bad,gone for 29 min"],
    booted: "a",
  },
  {
    ids: ["bad", "bad2", "a"],
    selected: "bad",
    starts: ["bad of bad,bad2,a for 30 min", "bad2 of bad2,bad,a for 29 min"],
    fails: "bad2 failed",
  },
  {
    ids: ["slow", "a"],
    selected: "slow",
    starts: ["slow of slow,a for 30 min"],
    fails: "slow failed",
  },
]) {
  test(`of [${ids}] with "${selected}" selected, the boot starts ${starts.join(", then ")}`, async (t) => {
    const desktop = await createBoot(t, ids, selected);
    if (fails) await assert.rejects(desktop.boot(), { message: fails });
    else assert.equal((await desktop.boot()).workspaceId, booted);
    assert.deepEqual(desktop.starts, starts);
    // A fallback is selected only once it has started, so a failed boot leaves the member's
    // selection alone.
    assert.equal((await desktop.store.readWorkspaceState()).selectedId, booted ?? selected);
  });
}

test("setup is owed unless an earlier start wrote providers", async (t) => {
  for (const [provider, owed] of [
    [{}, true],
    [{ brivane: {} }, false],
  ] as const) {
    const { roots, gate, boot } = await createBoot(t, [], "");
    await put(roots.server.runtimeConfigFile, { provider });
    assert.equal((await boot()).runtimeConfigPresent, !owed);
    // The boot settles the gate a second time, with `false`, when it ends. With providers present
    // the first answer must stand, or setup would be owed again.
    assert.equal(await gate.owed(), owed);
  }
});

test("a server that the window couldn't call fails the boot", async (t) => {
  const { boot } = await createBoot(t, ["a"], "a", { ...READY, clientToken: "" });
  // The server runs and has a URL, so only the token check can fail. The pattern leaves out the
  // app's display name, which opens the message.
  await assert.rejects(boot(), /server did not report an access token after startup\.$/);
});
