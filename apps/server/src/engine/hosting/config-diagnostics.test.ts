/*
 * Tests the configuration findings against real temporary folders and an engine that gives a
 * prepared answer. The first test follows one provider check from no result, through a match, to
 * an engine that has stopped, with the result kept on the config object between calls. The second
 * lists the sources twice, before and after their files and folders exist.
 */
import assert from "node:assert/strict";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import {
  buildConfigDiagnosticsStatus,
  ownConfigSources,
  refreshProviderIntegrityStatus,
} from "./config-diagnostics.ts";

test("the provider is checked against this server, and an engine that is away leaves the result", async (t) => {
  const { config } = await temporaryServer(t, { host: "127.0.0.1", port: 8787, token: "token" });
  assert.equal(await refreshProviderIntegrityStatus(config), null);

  // What the engine reports: this server's own address and token. The record written below names
  // another address, so the provider is verified only if the expected address comes from the
  // server and not from the record.
  const options = { baseURL: "http://127.0.0.1:8787/brivane/v1", apiKey: "token" };
  const providers = [{ id: "brivane", options }];
  const engine = await startRecordingEngine(t, { "GET /config/providers": { providers } });
  await writeRuntimeOpencodeConfig(config, () => ({
    provider: { brivane: { options: { baseURL: "https://elsewhere.example" } } },
  }));
  config.opencodeBaseUrl = engine.baseUrl;
  const checked = await refreshProviderIntegrityStatus(config);
  assert.deepEqual(checked?.report.verified, ["brivane"]);
  engine.stop();
  // Strict equality compares the reference, so this must be the stored result itself and not an
  // equal one with a new time.
  assert.equal(await refreshProviderIntegrityStatus(config), checked);
  const shown = { providerIntegrity: checked, shellRestore: null };
  assert.deepEqual(buildConfigDiagnosticsStatus(config), shown);
});

test("the sources of the configuration are listed with what lies there", async (t) => {
  const { folder } = await temporaryServer(t);
  const input = {
    platform: process.platform,
    env: {},
    home: folder,
    userData: join(folder, "app"),
  };
  const roots = resolveRoots(input);
  const { content, server, agent } = roots;
  const keys = { recordKeys: ["mcp"], orgSkillsRoot: undefined };
  // Drops the kind and keeps the rest as a list in the order path, exists, entries.
  const sources = async () =>
    (await ownConfigSources(roots, keys)).map(({ kind: _, ...source }) => Object.values(source));
  assert.deepEqual(await sources(), [
    [server.runtimeConfigFile, false, ["mcp"]],
    [agent.orgSkills, false, []],
    [content.root, false, []],
  ]);

  // Made out of order to show the sorting, which goes by character code: "B" comes before "a".
  for (const name of ["b", "a", "B"]) await mkdir(join(content.skills, name), { recursive: true });
  await symlink(join(content.skills, "a"), join(content.skills, "link"));
  // AGENTS.md is added after the folders are sorted, so it comes last, although it would sort
  // before "B".
  await writeFile(content.agentsFile, "");
  await mkdir(dirname(server.runtimeConfigFile), { recursive: true });
  await writeFile(server.runtimeConfigFile, "{}");
  assert.deepEqual(await sources(), [
    [server.runtimeConfigFile, true, ["mcp"]],
    [agent.orgSkills, false, []],
    [content.root, true, ["B", "a", "b", "AGENTS.md"]],
  ]);
});
