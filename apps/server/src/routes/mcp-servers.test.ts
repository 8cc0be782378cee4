/*
 * Sends requests to the MCP routes of a project server and compares three things after a write:
 * the answer, the requests that reached the engine, and the audit summary and reload trigger that
 * were left behind. The engine is a recorder with prepared answers, and its `asked` list grows
 * until a test empties it with `splice`, so the order of the assertions matters. Later tests cover
 * secrets in saved entries, an engine that can't be reached, logouts, download checks and exports.
 */
import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { test } from "node:test";
import type { ReloadEvent } from "../core/changes/reload-events.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { readRuntimeOpencodeConfig } from "../core/state/engine-record.ts";
import { runProjectServer } from "./testing/project-server.ts";

// Static imports are evaluated before these assignments, so they count for code that reads the
// variables when it is called. Zero keeps the retries from slowing the tests down.
process.env["OMBRELAY_MCP_SYNC_RETRY_DELAY_MS"] = "0";
process.env["OMBRELAY_MCP_SYNC_DEFERRED_DELAY_MS"] = "0";

const notes = { type: "remote", url: "https://notes.example/mcp", headers: { Key: "secret" } };
/**
 * What a client may see of `notes`: the header's name stays and its value is masked. Answers are
 * compared with this one, the engine's requests and the stored record with `notes`.
 */
const shown = { ...notes, headers: { Key: "<redacted>" } };

test("the running engine learns of each change of a server at once", async (t) => {
  const engine = await startRecordingEngine(t, {
    "POST /mcp": { notes: { status: "connected" } },
    "POST /mcp/notes/disconnect": true,
  });
  const { read, write, left } = await runProjectServer(t, {
    options: { opencodeBaseUrl: engine.baseUrl },
  });
  // Emptying the list makes each call return just the requests since the last one. The query is
  // cut off, so only method and path are compared.
  const told = () => engine.asked.splice(0).map(({ request }) => request.split("?")[0]);
  const trigger = { type: "mcp", name: "notes" };
  const row = (config: object) => ({ name: "notes", config, source: "config.remote" });

  const added = await write("POST mcp", { name: "notes", config: notes });
  assert.deepEqual(added.body, { items: [row(shown)] });
  // The engine needs the real header, so its body is compared with the unmasked entry. This reads
  // `asked` without emptying it, which leaves the request for `told` below.
  assert.deepEqual(
    engine.asked.map(({ body }) => JSON.parse(body)),
    [{ name: "notes", config: notes }],
  );
  assert.deepEqual(told(), ["POST /mcp"]);
  assert.deepEqual(await left(), ["Added MCP notes", { ...trigger, action: "added" }]);

  const disabled = await write("POST mcp/notes/enabled", { enabled: false });
  assert.deepEqual(disabled.body, { items: [row({ ...shown, enabled: false })] });
  // The entry is handed over again after the disconnect, because the route registers it after
  // every change except a removal.
  assert.deepEqual(told(), ["POST /mcp/notes/disconnect", "POST /mcp"]);
  assert.deepEqual(await left(), ["Disabled MCP notes", { ...trigger, action: "updated" }]);
  assert.deepEqual((await read("GET mcp")).body["items"], disabled.body["items"]);

  assert.deepEqual((await write("DELETE mcp/notes")).body, { items: [] });
  assert.deepEqual(told(), ["POST /mcp/notes/disconnect"]);
  assert.deepEqual(await left(), ["Removed MCP notes", { ...trigger, action: "removed" }]);

  // Removing a name that is already gone still succeeds and is still audited, but nothing changed,
  // so there is no reload trigger and no request to the engine.
  await write("DELETE mcp/notes");
  assert.deepEqual(told(), []);
  assert.deepEqual(await left(), ["Removed MCP notes"]);
});

test("every project of the engine hears of a server, and one that is switched off or removed stops there", async (t) => {
  const engine = await startRecordingEngine(t, {
    "POST /mcp": {},
    "POST /mcp/notes/disconnect": true,
  });
  const { config, folder, ask, write } = await runProjectServer(t, {
    options: { opencodeBaseUrl: engine.baseUrl },
  });
  const project = { name: "Other", path: folder, preset: "starter", workspaceType: "local" };
  config.authorizedRoots.push(folder);
  // Both extra projects lead to the same recorder: `ws_other` is local and shares the engine,
  // `rem_far` is remote and has the recorder as its base URL. One count therefore covers them all.
  config.workspaces.push(
    { ...project, id: "ws_other" },
    { ...project, id: "rem_far", workspaceType: "remote", baseUrl: engine.baseUrl },
  );
  const reached = async (route: string, body?: object) => {
    await write(route, body);
    // The events are read from `ws_other` although the write names another project, which shows
    // that the reload reaches projects outside the path.
    const { items } = (await ask("GET /workspace/ws_other/events")).body;
    return [engine.asked.splice(0).length, (items as ReloadEvent[]).at(-1)?.trigger.action];
  };
  // Adding makes one request, the registration for the project in the path. Switching off makes
  // three: a disconnect for each of the two local projects, then that registration again. A
  // removal needs the two disconnects alone.
  assert.deepEqual(await reached("POST mcp", { name: "notes", config: notes }), [1, "added"]);
  // The project in the path is also handed the entry.
  assert.deepEqual(await reached("POST mcp/notes/enabled", { enabled: false }), [3, "updated"]);
  assert.deepEqual(await reached("DELETE mcp/notes"), [2, "removed"]);

  // Another computer's engine is only told of what it got from here.
  await ask("POST /workspace/rem_far/mcp", {
    as: "window",
    body: { name: "notes", config: notes },
  });
  // Drops the requests that the remote registration caused, so the next count starts at zero.
  engine.asked.splice(0);
  // One more than the removal above: the two local projects, and now also the remote one, which
  // was handed the entry.
  assert.deepEqual(await reached("DELETE mcp/notes"), [3, "removed"]);
});

test("a server that is saved as it was listed keeps its secrets", async (t) => {
  const { config, write } = await runProjectServer(t);
  await write("POST mcp", { name: "notes", config: notes });
  // A client sends back the masked header together with a new field. The mask has to be replaced
  // by the stored value while `timeout` is taken over.
  const listed = { ...shown, timeout: 5000 };
  for (const save of [
    (name: string, entry: object) => write("POST mcp", { name, config: entry }),
    (name: string, entry: object) =>
      write("PATCH config", { opencode: { mcp: { [name]: entry } } }),
  ]) {
    assert.equal((await save("notes", listed)).status, 200);
    // A mask can only be filled in for the same name at the same address. Under another name there
    // is nothing stored, and at another address the stored key would go to a different server.
    for (const refused of [
      await save("other", listed),
      await save("notes", { ...listed, url: "https://other.example/mcp" }),
    ]) {
      assert.deepEqual([refused.status, refused.body["code"]], [400, "invalid_payload"]);
    }
    // Checked after the refused saves too: no entry "other" was stored, and the address and key
    // are the old ones. The second way of saving starts from this same record.
    assert.deepEqual((await readRuntimeOpencodeConfig(config)).mcp, {
      notes: { ...notes, timeout: 5000 },
    });
  }
});

test("an engine that is away keeps no change from being stored", async (t) => {
  const { read, write } = await runProjectServer(t, {
    options: { opencodeBaseUrl: "http://127.0.0.1:1" },
  });
  assert.equal((await write("POST mcp", { name: "notes", config: notes })).status, 200);
  const { body } = await read("GET mcp");
  // The write answers 200 because a failed registration is swallowed. The failure shows up in
  // `engineSync` when the list is read.
  assert.partialDeepStrictEqual(body, {
    items: [{ name: "notes" }],
    engineSync: { status: "failed", failures: [{ name: "notes" }] },
  });
});

test("only a server that the app keeps can be switched, and only on or off", async (t) => {
  const { write } = await runProjectServer(t);
  const content = JSON.stringify({ mcp: { notes } });
  // This puts the server in the global engine config and not in the app's own record, so the valid
  // request at the end finds nothing to switch.
  await write("POST opencode-config", { scope: "global", content });
  for (const [body, code] of [
    [{ enabled: "false" }, "invalid_payload"],
    [{}, "invalid_payload"],
    [{ enabled: true }, "mcp_not_found"],
  ] as const) {
    assert.equal((await write("POST mcp/notes/enabled", body)).body["code"], code);
  }
});

// A function as `answers` gets the raw response, so it can fail, cut the connection or send
// something that isn't JSON. An engine without a sign-in for the server counts as logged out,
// since that is the state asked for.
for (const { engine, answers, outcome } of [
  { engine: "forgets the sign-in", answers: true, outcome: 200 },
  { engine: "has no sign-in", answers: undefined, outcome: 200 },
  {
    engine: "fails",
    answers: (response: ServerResponse) => response.writeHead(500).end(),
    outcome: "opencode_request_failed",
  },
  {
    engine: "breaks off",
    answers: (response: ServerResponse) => response.destroy(),
    outcome: "opencode_unreachable",
  },
  {
    engine: "answers with a web page",
    answers: (response: ServerResponse) => response.end("<html>"),
    outcome: "opencode_invalid_response",
  },
]) {
  test(`a logout from a server ends with ${outcome} when the engine ${engine}`, async (t) => {
    const { baseUrl } = await startRecordingEngine(t, { "DELETE /mcp/notes/auth": answers });
    const { write, left } = await runProjectServer(t, {
      options: { opencodeBaseUrl: baseUrl },
    });
    const { status, body } = await write("DELETE mcp/notes/auth");
    // A refused logout has a code in its body and a successful one has none, so `outcome` is
    // either a code or the status 200.
    assert.equal(body["code"] ?? status, outcome);
    const trigger = { type: "mcp", name: "notes", action: "updated" };
    // The sign-out throws before the audit entry and the reload are returned, so a failed logout
    // leaves neither.
    assert.deepEqual(
      await left(),
      outcome === 200 ? ["Logged out MCP notes", trigger] : [undefined],
    );
  });
}

test("a connector's download is tried where its own environment says", async (t) => {
  // The recorder plays the package index. It has no answers prepared, hence the HTTP 404 in the
  // expected failure.
  const registry = await startRecordingEngine(t);
  const { host } = new URL(registry.baseUrl);
  const { read, write } = await runProjectServer(t);
  // The route passes the public registries as defaults. A failure that names this host proves that
  // the entry's own variable came first.
  const environment = { UV_INDEX_URL: `http://${host}/simple` };
  const tool = { type: "local", command: ["uvx", "tool"], environment };
  await write("POST mcp", { name: "tool", config: tool });
  await write("POST mcp", { name: "notes", config: notes });
  const failure = { package: "tool", host, reason: "HTTP 404" };
  assert.deepEqual((await read("GET mcp/tool/download")).body, { failure });
  // A remote server has no package to download, so there is no failure to report, whereas an
  // unknown name is an error.
  assert.deepEqual((await read("GET mcp/notes/download")).body, { failure: null });
  assert.equal((await read("GET mcp/other/download")).body["code"], "mcp_not_found");
});

test("an export needs a name that could be one, and changes nothing", async (t) => {
  const { write } = await runProjectServer(t, { options: { readOnly: true } });
  // Nothing usable is left here: a blank text and a number are dropped, and a bare text isn't a
  // list. Both counts are 0, which is refused.
  const refused = await write("POST extensions/export", { skills: [" ", 5], mcps: "notes" });
  assert.deepEqual([refused.status, refused.body["code"]], [400, "invalid_payload"]);
  const { body } = await write("POST extensions/export", { mcps: ["notes"] });
  // A name that could exist but doesn't is no error; it is returned under `missing`.
  assert.deepEqual(body, { components: [], missing: { skills: [], mcps: ["notes"] } });
});
