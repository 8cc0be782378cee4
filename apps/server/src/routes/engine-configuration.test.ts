/*
 * Checks what the engine configuration routes show and to whom. The first test stores secrets in
 * several places and looks for their masks, both in the runtime view and in the generated file.
 * The second writes and reads the member's own file, then shows that a project's file is neither
 * read nor written.
 */
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import {
  ombrelayRuntimeConfigFilePath,
  writeOmbrelayRuntimeConfigFile,
} from "../engine/configuration/file.ts";
import { runProjectServer } from "./testing/project-server.ts";

/**
 * Marks a request as the window's own. Without this header the same token gets the stricter
 * treatment.
 */
const window = { "x-brivane-member": "member-key" };

test("the settings page sees all that the engine is given, without its secrets", async (t) => {
  const { config, read, write } = await runProjectServer(t);
  // The secret sits inside one argument of a command, where no key name gives it away.
  const command = ["notes", "--header", "X-Login: Bearer abc"];
  const mcp = {
    notes: { type: "local", command, environment: { KEY: "secret" } },
    mail: { type: "remote", url: "https://mail.example", headers: { Key: "secret" } },
  };
  await write("PATCH config", { opencode: { mcp, plugin: ["tool"] } });
  // Writes the generated file, so that the route has content to mask.
  await writeOmbrelayRuntimeConfigFile(config);

  const { body: seen } = await read("GET runtime-config", window);
  assert.partialDeepStrictEqual(seen, {
    runtimeKeys: ["plugin", "mcp"],
    runtime: { plugin: ["tool"], mcp: { mail: { headers: { Key: "<redacted>" } } } },
    configDiagnostics: { providerIntegrity: null, shellRestore: null },
    sources: { runtimeDatabase: { keys: ["plugin", "mcp"] } },
    ownSources: [{ kind: "app", exists: true }, { kind: "organisation" }, { kind: "content" }],
  });
  const file = JSON.parse(String(seen["managedFileContentRedacted"]));
  assert.deepEqual(file.mcp.mail.headers, { Key: "[redacted]" });
  assert.equal(file.mcp.notes.command[2], "<redacted>");

  // A file that somebody is just writing, or has damaged, may have its secrets anywhere.
  await writeFile(ombrelayRuntimeConfigFilePath(config), '{"apiKey": "secret"');
  const { body: damaged } = await read("GET runtime-config", window);
  // Broken JSON can't be masked by its keys, so the text is withheld as a whole, while the time of
  // the file is still told.
  assert.equal(damaged["managedFileContentRedacted"], null);
  assert.equal(typeof damaged["managedFileRebuiltAt"], "number");
});

test("the member's own configuration is for the window alone, and a project's for nobody", async (t) => {
  const { config, folder, site, ask, read, write, left } = await runProjectServer(t);
  const path = join(folder, "content", "opencode.jsonc");
  const save = (content: unknown, scope?: string) =>
    write("POST opencode-config", { scope, content });
  // The scope is trimmed and its case ignored: "GLOBAL" with a blank at its end means global.
  const { body: missing } = await read("GET opencode-config?scope=GLOBAL%20", window);
  assert.deepEqual(missing, { path, exists: false, content: null });

  const { body: saved } = await save("{}", "global");
  assert.deepEqual(saved, { ok: true, status: 0, stdout: `Wrote ${path}`, stderr: "" });
  assert.equal(await readFile(path, "utf8"), "{}\n");
  assert.deepEqual(await left(), ["Updated global OpenCode config"]);
  // The same read without the window's header is refused.
  assert.equal((await read("GET opencode-config?scope=global")).status, 403);

  const own = join(site, "opencode.json");
  await writeFile(own, "{}");
  const { body: projects } = await read("GET opencode-config");
  // The file is there, yet the route says it isn't, because a project's own configuration isn't
  // looked at.
  assert.deepEqual(projects, { path: own, exists: false, content: null });
  const far = { id: "rem_far", name: "", path: site, preset: "remote", workspaceType: "remote" };
  config.workspaces.push(far);
  const { body: remote } = await ask(`GET /workspace/${far.id}/opencode-config`);
  // For a remote workspace the path is put together from its text and not looked up, so it ends in
  // .jsonc although this folder holds a .json file.
  assert.deepEqual(remote, { path: `${site}/opencode.jsonc`, exists: false, content: null });
  assert.equal((await save("{}")).body["code"], "project_config_not_written");
  // An object isn't taken as content; it has to be text.
  assert.equal((await save({}, "global")).body["code"], "invalid_payload");
});
