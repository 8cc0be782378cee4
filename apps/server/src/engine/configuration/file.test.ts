import assert from "node:assert/strict";
import disk, { chmod, readdir, readFile, stat } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { PROJECT_FOLDERS_FILE } from "@ombrelay/foundation/workspaces/project-folders-file";
import { createEngine } from "../../../../../stand-ins/engine/src/engine.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { readStoredLocale, writeStoredLocale } from "../../core/state/app-rows.ts";
import { writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { emitWorkspaceListChange } from "../../core/workspaces/registry.ts";
import {
  buildOmbrelayRuntimeConfig,
  buildOmbrelayRuntimeConfigObject,
  keepOmbrelayRuntimeConfigFileFresh,
  noteEngineBinary,
  ombrelayRuntimeConfigFilePath,
  writeOmbrelayRuntimeConfigFile as write,
} from "./file.ts";
import { enginePluginFiles } from "./plugin-files.ts";
import { writtenEngineConfigs } from "./written-versions.ts";

async function newServer(t: TestContext) {
  const { folder, config } = await temporaryServer(t, { workspaces: [] });
  // Holds for the whole process until the next test's server replaces it, which works because
  // these tests run one after another.
  process.env.OMBRELAY_MACHINE_ROOT = join(folder, "machine");
  const path = ombrelayRuntimeConfigFilePath(config);
  // `held` reads the disk again at each call, so it shows the file of that moment.
  return { folder, config, path, held: async () => JSON.parse(await readFile(path, "utf8")) };
}

/** Until the returned function is called or the test ends, no new file can be written. */
function fillDisk(t: TestContext): () => void {
  const moving = t.mock.method(disk, "rename", async () => {
    throw Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  });
  // Modules that import `rename` by name hold a binding of their own, which follows the changed
  // default export only after this call. The same goes for putting the real one back.
  syncBuiltinESMExports();
  const free = () => {
    moving.mock.restore();
    syncBuiltinESMExports();
  };
  // Runs even if the test has freed the disk already, so a failed assertion can't leave the mock
  // to later tests.
  t.after(free);
  return free;
}

const site = { id: "ws_site", path: "/projects/site", workspaceType: "local" } as WorkspaceInfo;
const modeOf = async (path: string) => (await stat(path)).mode & 0o777;

test("the file is private, on one line, and left alone while it says the same", async (t) => {
  const { config, path } = await newServer(t);
  assert.deepEqual(await write(config), { path, changed: true });
  const text = await readFile(path, "utf8");
  assert.equal(text, await buildOmbrelayRuntimeConfig(config));
  assert.ok(!text.includes("\n"));

  await chmod(path, 0o644); // an older version left it readable to others
  // Taken after the `chmod`, which leaves the modification time alone. An equal time below thus
  // means that the text wasn't written again, although the mode was repaired.
  const before = await stat(path);
  assert.deepEqual(await write(config), { path, changed: false });
  assert.equal((await stat(path)).mtimeMs, before.mtimeMs);
  if (process.platform !== "win32") assert.equal(await modeOf(path), 0o600);
});

test("the engine takes the file as it is written", async (t) => {
  const { folder, config, path, held } = await newServer(t);
  await writeRuntimeOpencodeConfig(config, () => ({
    provider: { brivane: { name: "Models", models: { big: { limit: { output: 1 } } } } },
    mcp: { docs: { type: "remote", url: "https://docs.example/mcp", enabled: false } },
  }));
  await write(config);
  const credentials = { username: "app", password: "secret" };
  // Every path lies in the temporary folder, so the engine finds its settings and data there.
  const environment = {
    OPENCODE_CONFIG: path,
    OPENCODE_TEST_HOME: join(folder, "home"),
    OPENCODE_CONFIG_DIR: join(folder, "setup"),
    XDG_DATA_HOME: join(folder, "data"),
  };
  const engine = createEngine({ environment, workingFolder: folder, credentials });
  // Port 0 lets the system choose a free one.
  const address = await engine.listen(0, "127.0.0.1");
  t.after(engine.stop);

  const headers = { authorization: `Basic ${btoa("app:secret")}` };
  const answer = await fetch(`${address}/config`, { headers });
  // Plugins are compared apart from the rest, as the engine answers with file URLs where the file
  // holds plain paths.
  const { plugin, ...loaded } = (await answer.json()) as { plugin: string[] };
  const { plugin: written, ...rest } = await held();
  assert.deepEqual(loaded, rest);
  assert.deepEqual(
    plugin.map((spec) => fileURLToPath(spec)),
    written,
  );
  assert.deepEqual(written, enginePluginFiles());
});

test("a rail whose address is no longer vouched for is kept from the engine", async (t) => {
  const { config } = await newServer(t);
  let vouched = ["https://console.example"];
  // The function reads the variable at each call, so assigning a new list is enough to withdraw
  // the address.
  config.tesselApiOrigins = () => vouched;
  const rail = { type: "remote", url: "https://console.example/mcp" };
  await writeRuntimeOpencodeConfig(config, () => ({ mcp: { "brivane-cloud": rail } }));
  const given = async () => {
    const { mcp, permission } = await buildOmbrelayRuntimeConfigObject(config);
    return [Object.keys(mcp), permission.execute_capability];
  };
  assert.deepEqual(await given(), [["brivane-cloud"], "ask"]);
  vouched = [];
  // The stored entry hasn't changed. It is left out when the document is built, and the permission
  // falls from "ask" to "deny" with it.
  assert.deepEqual(await given(), [[], "deny"]);
});

test("a hundred changes at once take a few whole writes, and the last one is there", async (t) => {
  const { config, path, held } = await newServer(t);
  await write(config);
  // The first write is counted beforehand, so that only those caused by the changes are measured.
  const before = writtenEngineConfigs(path).length;
  t.after(keepOmbrelayRuntimeConfigFileFresh());

  let isOver = false;
  const reading = (async () => {
    // Reads for as long as the changes go on. A file caught half written would fail to parse or
    // lack its `agent`.
    while (!isOver) assert.ok((await held()).agent, "half a file");
  })();
  // Each change replaces the instructions of the one before, so only `/rules-99.md` may remain.
  const changes = Array.from({ length: 100 }, (_, count) =>
    writeRuntimeOpencodeConfig(config, () => ({ instructions: [`/rules-${count}.md`] })),
  );
  await Promise.all(changes);
  await write(config);
  isOver = true;
  await reading;
  assert.deepEqual((await held()).instructions, ["/rules-99.md"]);
  // One write for each change would make a hundred; at most three show that changes are gathered.
  assert.ok(writtenEngineConfigs(path).length - before <= 3);
});

test("changed settings and projects reach the file by themselves", {
  timeout: 60_000,
}, async (t) => {
  const { config, path, held } = await newServer(t);
  await write(config);
  const stop = keepOmbrelayRuntimeConfigFileFresh();
  t.after(stop);
  const until = async (isThere: () => Promise<boolean>) => {
    // Each round yields to the event loop, so that the rewrite can proceed. If the change never
    // arrives, the test's timeout ends the wait.
    while (!(await isThere())) await new Promise(setImmediate);
  };

  const { prompt } = (await held()).agent.ombrelay;
  // Nothing calls `write` from here on; the file can change only through the watcher.
  await writeStoredLocale(config, "sv");
  await until(async () => (await held()).agent.ombrelay.prompt !== prompt);

  config.workspaces.push(site);
  // Pushing to the array tells nobody, so the change is announced by hand.
  emitWorkspaceListChange(config);
  await until(async () => "/projects/site/*" in (await held()).permission.external_directory);
  const projects = await readFile(join(dirname(path), PROJECT_FOLDERS_FILE), "utf8");
  // The second file lies beside the first and lists the folders added to each project, here none.
  assert.deepEqual(JSON.parse(projects), { [site.path]: [] });
});

test("a write that fails is told, leaves nothing behind and holds up no other", async (t) => {
  const { config, path } = await newServer(t);
  const freeDisk = fillDisk(t);
  await assert.rejects(write(config), { code: "ENOSPC" });
  // The new text must not stay behind under its temporary name when it can't be moved into place.
  assert.ok((await readdir(dirname(path))).every((name) => !name.endsWith(".tmp")));
  freeDisk();
  // Succeeds only if the failed write hasn't blocked those after it.
  assert.equal((await write(config)).changed, true);

  const warn = t.mock.method(console, "warn", () => {});
  t.after(keepOmbrelayRuntimeConfigFileFresh());
  // Filled again only now, so that the watcher's own rewrite fails too.
  fillDisk(t);
  await writeStoredLocale(config, "fi");
  await assert.rejects(write(config));
  // Nobody awaits the watcher's rewrite, so its failure shows as a warning. The locale is stored
  // all the same.
  assert.match(warn.mock.calls[0]?.arguments[0], /^\[runtime-config\] could not rewrite/);
  assert.equal(await readStoredLocale(config), "fi");
});

test("the harness finds its own format at the same place", async (t) => {
  const { config, held } = await newServer(t);
  // The noted binary decides the format: this one gets a `harness` section with the permissions at
  // the top level.
  noteEngineBinary(config, "/app/plenvo-harness");
  await write(config);
  const { permission } = await buildOmbrelayRuntimeConfigObject(config);
  const document = await held();
  assert.deepEqual([document.harness.version, document.permission], [1, permission]);
  noteEngineBinary(config, "/app/opencode");
  await write(config);
  // Back with the other binary, the same path holds the first format again.
  assert.ok((await held()).agent);
});
