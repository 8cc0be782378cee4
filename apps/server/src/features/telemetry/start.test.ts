/*
 * Checks how the telemetry level in force is worked out and what it lets out of the server. The
 * first tests drive the level state alone and look at what it saves and how often it was lowered.
 * The later ones start the whole service against an HTTP relay on this machine and compare the
 * posts that arrive. The stored level is read a turn of the event loop after the start, so those
 * tests wait for it before they record spans.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import type { TelemetryLevel } from "@ombrelay/telemetry";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { StoredTelemetry } from "../../core/state/app-rows.ts";
import { createLevelState } from "./level-state.ts";
import { startServerTelemetry } from "./start.ts";

/**
 * Passing null skips `remember`, which leaves the state as it is before storage has been read.
 * Leaving the argument out means that storage was read and held nothing. `seen` gives the level,
 * who set it and the number of lowerings so far.
 */
function createState(stored: StoredTelemetry | null = { choice: null, lastLevel: null }) {
  const saved: unknown[] = [];
  let lowered = 0;
  const state = createLevelState({
    save: ({ choice, lastLevel }) => void saved.push([choice, lastLevel]),
    onLowered: () => lowered++,
  });
  if (stored) state.remember(stored);
  return { state, saved, seen: () => [state.current(), state.setBy(), lowered] };
}

test("a new install reports errors, until the organisation's level is known", () => {
  const { state, saved, seen } = createState();
  assert.deepEqual([seen(), saved], [["errors", "organisation", 0], []]);
  state.adoptCeiling("performance");
  assert.deepEqual([seen(), saved], [["performance", "organisation", 0], [[null, "performance"]]]);
});

test("within a run the organisation's level only falls, and the next run may raise it", () => {
  const { state, saved, seen } = createState({ choice: null, lastLevel: "performance" });
  state.adoptCeiling("errors");
  state.adoptCeiling("performance");
  assert.deepEqual([seen(), saved], [["errors", "organisation", 1], [[null, "errors"]]]);
  // A fresh state plays the next run. Its stored level is "errors", yet "performance" is adopted
  // and no lowering is counted.
  const next = createState({ choice: null, lastLevel: "errors" });
  next.state.adoptCeiling("performance");
  assert.deepEqual(next.seen(), ["performance", "organisation", 0]);
});

test("a member's choice lowers the level and never raises it", () => {
  const { state, saved, seen } = createState();
  // The level is already "errors", so the choice changes neither who set it nor the number of
  // lowerings. It is saved all the same, with null because no organisation level is known yet.
  state.setChoice("errors");
  assert.deepEqual(
    [seen(), saved.at(-1)],
    [
      ["errors", "organisation", 0],
      ["errors", null],
    ],
  );
  state.adoptCeiling("performance");
  state.setChoice("off");
  assert.deepEqual(
    [seen(), saved.at(-1)],
    [
      ["off", "member", 1],
      ["off", "off"],
    ],
  );
  // Going back up isn't a lowering, so the number stays at 1. The organisation's fall below makes
  // it 2, and a choice above that level has no effect.
  state.setChoice(null);
  assert.deepEqual(seen(), ["performance", "organisation", 1]);
  state.adoptCeiling("errors");
  state.setChoice("performance");
  assert.deepEqual(seen(), ["errors", "organisation", 2]);
});

test("what an earlier run left is read before anything is saved, and a newer choice stands", () => {
  const { state, saved } = createState(null);
  state.adoptCeiling("performance");
  assert.deepEqual([state.current(), saved], ["performance", []]);
  state.remember({ choice: "errors", lastLevel: "errors" });
  assert.deepEqual([state.current(), saved], ["errors", []]);

  const chosen = createState(null);
  chosen.state.setChoice(null);
  // The member chose before storage was read, so the stored "off" loses, while the stored "errors"
  // still sets the level. The save waited for this call.
  chosen.state.remember({ choice: "off", lastLevel: "errors" });
  assert.deepEqual([chosen.state.current(), chosen.saved], ["errors", [[null, "errors"]]]);
});

/** A relay on this machine, and who sent what to it. */
async function startRelay(t: TestContext) {
  const posts: { url?: string; token?: string; names: string[] }[] = [];
  const relay = createServer(async (request, response) => {
    const body = (await request.toArray()).join("");
    // Keeps only names that begin with "test.", so that other spans in a post don't disturb the
    // comparison.
    const names = [...body.matchAll(/"name":"(test\.[^"]*)"/g)].map(([, name = ""]) => name);
    posts.push({ url: request.url, token: request.headers.authorization, names });
    response.end();
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system pick a free port, which `address()` knows only once the server listens.
  await once(relay, "listening");
  t.after(() => relay.close().closeAllConnections());
  return { posts, address: `http://127.0.0.1:${(relay.address() as AddressInfo).port}` };
}

test("the server's records go to the relay as the member's, and those above a fallen level don't", async (t) => {
  const { posts, address } = await startRelay(t);
  const config = {} as ServerConfig;
  const ceiling = Promise.withResolvers<TelemetryLevel>();
  const started = startServerTelemetry({
    config,
    version: "0.18.2",
    options: {
      target: { tesselApiUrl: address, environment: "staging" },
      readCeiling: () => ceiling.promise,
      limits: { timeoutMs: 60_000 },
    },
    getAccessToken: () => async () => "member-token",
    getOrganisation: () => "org-1",
    memory: {
      read: () => ({ choice: null, lastLevel: "performance" }),
      // The level has to fall even when it can't be stored.
      write: () => {
        throw new Error("the disk is full");
      },
    },
  });
  assert.equal(config.telemetry, started.telemetry);
  // The start queued its own setImmediate first, so the memory has been read by the time this one
  // fires.
  await new Promise(setImmediate);
  assert.equal(started.level.current(), "performance");
  // Allowed when it is recorded, but still queued when the level falls, which discards the queue.
  started.telemetry.recordSpan("test.before", {});
  ceiling.resolve("errors");
  await new Promise(setImmediate);
  assert.equal(started.level.current(), "errors");
  started.telemetry.recordSpan("test.fine", {});
  // At "errors" only the span with a failure gets through, so the relay sees this one and not
  // "test.fine".
  started.screens.recordSpan("test.failed", { failure: { type: "boom" } });
  await started.screens.flush(); // the stop itself waits for a second at the most
  await started.stop();
  assert.equal(config.telemetry, undefined);
  assert.deepEqual(posts, [
    { url: "/v1/telemetry/traces", token: "Bearer member-token", names: ["test.failed"] },
  ]);
});

test("a choice that can't be read is not overwritten, and nothing is sent before the member chooses again", async (t) => {
  const { posts, address } = await startRelay(t);
  const written: StoredTelemetry[] = [];
  const started = startServerTelemetry({
    config: {} as ServerConfig,
    version: "0.18.2",
    options: {
      target: { tesselApiUrl: address, environment: "staging" },
      readCeiling: async () => "performance",
    },
    getAccessToken: () => async () => "member-token",
    getOrganisation: () => "org-1",
    memory: {
      read: () => Promise.reject(new Error("locked")),
      write: (record) => void written.push(record),
    },
  });
  await started.levelRead;
  const send = (name: string) => {
    started.telemetry.recordSpan(name, {});
    return started.telemetry.flush();
  };
  await send("test.unknown");
  assert.deepEqual([posts, written], [[], []]);
  // Null counts as a choice too: it settles the level, so sending and saving can begin.
  started.level.setChoice(null);
  await send("test.allowed");
  await started.stop();
  assert.deepEqual(
    posts.flatMap(({ names }) => names),
    ["test.allowed"],
  );
  assert.deepEqual(written, [{ choice: null, lastLevel: "performance" }]);
});
