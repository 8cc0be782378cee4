import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { createEngine } from "../../../../../stand-ins/engine/src/engine.ts";
import {
  createTestClient,
  createTestPlace,
  credentials,
  type Model,
} from "../../../../../stand-ins/engine/src/fixture-engine.ts";
import { removedFolderRefusal } from "../../opencode-plugins/folder-guards/refusals.ts";
import { createMemberDisk } from "../../opencode-plugins/testing/member-disk.ts";
import { runServer } from "../../testing/running-server.ts";
import type { ServerConfig } from "../config/server-config.ts";
import { createWorkspaceOpencodeClient } from "../engine-client/client.ts";
import { createEngineInstances } from "../engine-client/instances.ts";
import { startRecordingEngine } from "../engine-client/testing/recording-engine.ts";
import {
  addedFoldersFile,
  chatFolderRules,
  keepAddedFolderRules,
  rulesAreCurrent,
  writeChatRules,
} from "./engine-rules.ts";
import { chatCopiesDir, emptyChatFolders, readAddedFoldersAt } from "./read-record.ts";
import { addChatFolder, removeChatFolder } from "./record.ts";

/** A member's disk whose chat folder is served by the engine that `config` names. */
async function startMember(t: TestContext) {
  const disk = await createMemberDisk();
  t.after(disk.remove);
  // This holds for the whole process until the next call overwrites it, so tests that call
  // `startMember` can't run side by side.
  Object.assign(process.env, disk.env, { OMBRELAY_MACHINE_ROOT: disk.roots.machineRoot });
  const workspace = { id: "ws_1", name: "", preset: "", workspaceType: "local", path: disk.chat };
  const config = {
    engineInstances: createEngineInstances(),
    workspaces: [workspace],
    opencodeUsername: credentials.username,
    opencodePassword: credentials.password,
  } as unknown as ServerConfig;
  const copiesRoot = disk.roots.agent.copies;
  return {
    disk,
    config,
    workspace,
    copiesRoot,
    file: addedFoldersFile(config),
    // A retry after 1 ms lets the keeper find a new engine or a repaired record almost at once.
    // The test about the pause between streams sets its own value.
    keepRules: () => keepAddedFolderRules({ config, home: disk.home, copiesRoot, retryMs: 1 }),
  };
}

const limited = { timeout: 60_000 };

/** Polls until the condition holds or the test times out. */
async function until({ signal }: TestContext, isDone: () => Promise<boolean> | boolean) {
  // Each turn lets pending input and output run before the next look. There is no limit of its
  // own: the test's timeout aborts the signal, which makes the wait reject.
  while (!(await isDone())) await nextTurn(undefined, { signal });
}

test(
  "an added folder opens at once and closes when it is taken off; its chat's end forgets both",
  limited,
  async (t) => {
    const { disk, config, workspace, file, copiesRoot, keepRules } = await startMember(t);
    const plan = await disk.put("Reports/plan.md", "the plan");
    // A user's message is answered with one read of the plan, and the tool's result with "Done.".
    // Each `say` therefore adds one tool state, which is why the checks below look at index 0, 1
    // and 2.
    const model: Model = ({ messages }) =>
      messages.at(-1)?.role === "user"
        ? { calls: [["read", { filePath: plan }]] }
        : { text: "Done." };
    const plugin = [join(import.meta.dirname, "../../opencode-plugins/ombrelay-present.ts")];
    const place = await createTestPlace(t, model, { plugin });
    const engineOptions = { ...place, workingFolder: disk.chat, credentials };
    // Both engines get the same place, so the second one knows the chat that the first one began.
    // Port 0 takes any free port, so the address in the config must be set anew each time.
    const start = async () => {
      const engine = createEngine(engineOptions);
      t.after(engine.stop);
      config.opencodeBaseUrl = await engine.listen(0, "127.0.0.1");
      return { ...engine, ...createTestClient(config.opencodeBaseUrl, disk.chat) };
    };
    const first = await start();
    const chat = await first.newSession();
    const folder = dirname(plan);

    const client = createWorkspaceOpencodeClient(config, workspace);
    // The record is changed first, and the entry it returns is what the rules are made from. The
    // keeper isn't running yet, so this direct write alone must open the folder.
    await writeChatRules(client, chat.id, await addChatFolder(file, chat.id, folder));
    await first.say(chat, "Read it.");
    assert.match((await first.toolStates(chat))[0]?.output ?? "", /the plan/);

    const stopKeeping = keepRules();
    const taken = await removeChatFolder(file, chat.id, folder);
    await writeChatRules(client, chat.id, taken);
    await first.say(chat, "Read it.");
    assert.equal((await first.toolStates(chat))[1]?.error, removedFolderRefusal(folder));

    // Added while no engine runs; the next one listens at another address.
    await first.stop();
    // Only the record changes here. The rules at the second engine must come from the keeper,
    // which has to notice the new address by itself.
    const added = await addChatFolder(file, chat.id, folder);
    const second = await start();
    const rulesOf = async () =>
      (await second.ask<typeof chat>("GET", `/session/${chat.id}`)).permission;
    // The chat must not speak before the repair is done, or the read would still meet the old
    // rules.
    await until(t, async () => rulesAreCurrent(await rulesOf(), chatFolderRules(added)));
    await second.say(chat, "Read it.");
    assert.match((await second.toolStates(chat))[2]?.output ?? "", /the plan/);

    const copies = chatCopiesDir(copiesRoot, chat.id);
    await mkdir(copies, { recursive: true });
    await second.ask("DELETE", `/session/${chat.id}`);
    await until(t, async () => (await readAddedFoldersAt(file)).size === 0);
    await until(t, () => !existsSync(copies));
    // Only the chat's own folder of copies goes, not the one that holds the copies of other chats.
    assert.ok(existsSync(copiesRoot));
    await stopKeeping(); // which ends a stream that the engine would keep open
  },
);

test(
  "a stream is given up before another is asked for, and only named chats are forgotten",
  limited,
  async (t) => {
    const { config, copiesRoot, file, keepRules } = await startMember(t);
    const streams: ServerResponse[] = [];
    // The responses are never ended here, so a stream that closes was closed by the keeper. Each
    // new stream tells of the same three deletions: a blank id, none at all, and "one".
    const engine = await startRecordingEngine(t, {
      "GET /global/event": (response: ServerResponse) => {
        streams.push(response.writeHead(200, { "content-type": "text/event-stream" }));
        const deleted = [{ sessionID: " " }, {}, { sessionID: "one" }];
        const events = deleted.map((properties) => ({ type: "session.deleted", properties }));
        for (const payload of [{ type: "server.connected" }, ...events]) {
          response.write(`data: ${JSON.stringify({ payload })}\n\n`);
        }
      },
    });
    config.opencodeBaseUrl = engine.baseUrl;
    // Must outlast the deletions that name no chat.
    await mkdir(join(copiesRoot, "_"), { recursive: true });
    // This is no valid JSON. The keeper is expected to drop its stream and try again with another,
    // and to leave the text as it is.
    await writeFile(file, "{");
    const stop = keepRules();
    await until(t, () => streams.length > 1);
    await until(t, () => streams[0]?.closed === true);
    assert.equal(await readFile(file, "utf8"), "{");

    // With a readable record, a later stream's deletions take effect: "one" goes and "two" stays.
    await writeFile(file, '{"chats":{"one":{},"two":{}}}');
    await until(t, async () => [...(await readAddedFoldersAt(file)).keys()].join() === "two");
    assert.ok(existsSync(join(copiesRoot, "_")));
    await stop();
    await until(t, () => streams.every(({ closed }) => closed));
  },
);

test("an engine that ends every stream at once isn't asked without a pause", limited, async (t) => {
  const { config, disk, copiesRoot } = await startMember(t);
  const engine = await startRecordingEngine(t, {
    "GET /global/event": (response: ServerResponse) => response.end(),
  });
  config.opencodeBaseUrl = engine.baseUrl;
  // The pause is far longer than the requests below take, so a second stream among them would mean
  // that the keeper hadn't waited.
  const stop = keepAddedFolderRules({ config, home: disk.home, copiesRoot, retryMs: 60_000 });
  await until(t, () => engine.asked.length > 0);
  for (let at = 0; at < 20; at += 1) await fetch(engine.baseUrl); // each as long as a stream would take
  const streams = engine.asked.filter(({ request }) => request.startsWith("GET /global/event"));
  assert.equal(streams.length, 1);
  await stop();
});

test("a chat's rules are repaired once the engine works in its folder", limited, async (t) => {
  const { config, disk, file, keepRules } = await startMember(t);
  const { promise: opened, resolve: open } = Promise.withResolvers<ServerResponse>();
  const engine = await startRecordingEngine(t, { "GET /global/event": open });
  config.opencodeBaseUrl = engine.baseUrl;
  // The engine is known to work in the home folder only, not yet in the chat folder, so the rules
  // of "one" must wait.
  config.engineInstances.begin(engine.baseUrl, disk.home);
  await addChatFolder(file, "one", disk.home);
  const stop = keepRules();
  const stream = await opened;
  const tell = (sessionID: string) => {
    const payload = { type: "session.deleted", properties: { sessionID } };
    stream.write(`data: ${JSON.stringify({ payload })}\n\n`);
  };
  // "two" serves as a marker. Once it is gone from the record, the keeper has handled an event, so
  // the single request counted below isn't just a look taken too early.
  await addChatFolder(file, "two", disk.home);
  tell("two");
  await until(t, async () => !(await readAddedFoldersAt(file)).has("two"));
  assert.equal(engine.asked.length, 1);

  // Now the engine counts as working in the chat folder. The deletion of "three", which has no
  // entry, is merely the next event, after which the rules of "one" must be sent.
  config.engineInstances.note("/session", disk.chat);
  tell("three");
  await until(t, () =>
    engine.asked.some(({ request }) => request.startsWith("PATCH /session/one")),
  );
  await stop();
});

test(
  "a running server does this for the member's chat folder until it stops",
  limited,
  async (t) => {
    const { disk } = await startMember(t);
    // Node takes the home folder from HOME, or from USERPROFILE on Windows. The server looks it up
    // itself, as nothing here passes it on.
    process.env["HOME"] = process.env["USERPROFILE"] = disk.home;
    const opened = Promise.withResolvers<ServerResponse>();
    const { baseUrl } = await startRecordingEngine(t, { "GET /global/event": opened.resolve });
    const options = { workspaces: [disk.chat], opencodeBaseUrl: baseUrl };
    const server = await runServer(t, { options });
    const stream = await opened.promise;
    await server.stop();
    await until(t, () => stream.closed);
  },
);

test("the deepest folder's rule decides, and one taken off is asked about", () => {
  const folders = ["/a/b/added again", "C:\\Work\\", "/a"];
  const entry = { folders, aliases: ["/link", "/a/b"], removed: ["/a/b"] };
  const rules = chatFolderRules(entry);
  assert.deepEqual(
    rules.map(({ pattern, action }) => `${action} ${pattern}`),
    ["allow /a/*", "allow /link/*", "ask /a/b/*", "allow C:/Work/*", "allow /a/b/added again/*"],
  );
  const older = rules.slice(1);
  // What counts is how the held list ends. Older rules may stand before the current ones, but the
  // same rules with older ones after them are out of date.
  assert.ok(rulesAreCurrent([...older, ...rules], rules));
  for (const held of [undefined, older, [...rules, ...older]]) {
    assert.ok(!rulesAreCurrent(held, rules));
  }
});

test("a folder with a decomposed name on the disk, as from a Mac, needs no further yes", () => {
  // `normalize()` makes the "ü" one character, while the expected pattern has a "u" and a
  // combining mark. Both look the same but differ as text.
  const rules = chatFolderRules({ ...emptyChatFolders(), folders: ["/Bücher".normalize()] });
  assert.ok(rules.some(({ pattern }) => pattern === "/Bücher/*".normalize("NFD")));
});

test("whoever writes a chat's rules learns that the engine didn't take them", async (t) => {
  const { config, workspace } = await startMember(t);
  const engine = await startRecordingEngine(t);
  config.opencodeBaseUrl = engine.baseUrl;
  const write = () =>
    writeChatRules(createWorkspaceOpencodeClient(config, workspace), "one", emptyChatFolders());
  const refusal = (answer: string) => ({
    message: `the engine did not take the chat's rules (${answer})`,
  });
  // The recording engine has no handler for this request and answers 404. Once it has stopped, the
  // failed connection must be reported as well.
  await assert.rejects(write(), refusal("404"));
  engine.stop();
  await assert.rejects(write(), refusal("no answer"));
});
