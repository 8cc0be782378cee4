/*
 * Tests how environment variables turn into the capabilities that the server reports. A table sets
 * some variables, calls one resolver and compares the result, and a last test builds the whole
 * document for a read-only server. The variables belong to the process, so they are cleared after
 * each test.
 */
import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import type { ServerConfig } from "../core/config/server-config.ts";
import {
  buildCapabilities,
  resolveBrowserProvider,
  resolveInboxEnabled,
  resolveInboxMaxBytes,
  resolveSandboxBackend,
  resolveSandboxEnabled,
  resolveToyUiEnabled,
} from "./capabilities.ts";

/**
 * A variable that a new case sets must be listed here too, or it stays set for the tests after it.
 */
const VARIABLES = [
  "OMBRELAY_BROWSER_PROVIDER",
  "OMBRELAY_INBOX_ENABLED",
  "OMBRELAY_INBOX_MAX_BYTES",
  "OMBRELAY_SANDBOX_BACKEND",
  "OMBRELAY_SANDBOX_ENABLED",
  "OMBRELAY_TOY_UI",
];
afterEach(() => {
  for (const name of VARIABLES) delete process.env[name];
});

/**
 * Read as a pair, because without its own switch the sandbox is on exactly when a backend is
 * named.
 */
const sandbox = () => [resolveSandboxEnabled(), resolveSandboxBackend()];

// A blank value counts as unset, while an unknown word such as "enabled" turns a switch off. Sizes
// lose their fraction, so 12.9 gives 12, and 3e8 is cut to the maximum of 250,000,000.
for (const { set, read, gives } of [
  { set: {}, read: resolveToyUiEnabled, gives: true },
  { set: { OMBRELAY_TOY_UI: " TRUE " }, read: resolveToyUiEnabled, gives: true },
  { set: { OMBRELAY_TOY_UI: "enabled" }, read: resolveToyUiEnabled, gives: false },
  { set: { OMBRELAY_INBOX_ENABLED: " " }, read: resolveInboxEnabled, gives: true },
  { set: {}, read: sandbox, gives: [false, "none"] },
  { set: { OMBRELAY_SANDBOX_BACKEND: "DOCKER" }, read: sandbox, gives: [true, "docker"] },
  {
    set: { OMBRELAY_SANDBOX_BACKEND: "docker", OMBRELAY_SANDBOX_ENABLED: "off" },
    read: sandbox,
    gives: [false, "docker"],
  },
  { set: { OMBRELAY_INBOX_MAX_BYTES: "" }, read: resolveInboxMaxBytes, gives: 110_000_000 },
  { set: { OMBRELAY_INBOX_MAX_BYTES: "-1" }, read: resolveInboxMaxBytes, gives: 110_000_000 },
  { set: { OMBRELAY_INBOX_MAX_BYTES: "12.9" }, read: resolveInboxMaxBytes, gives: 12 },
  { set: { OMBRELAY_INBOX_MAX_BYTES: "3e8" }, read: resolveInboxMaxBytes, gives: 250_000_000 },
  {
    set: { OMBRELAY_BROWSER_PROVIDER: "Host-Interactive" },
    read: resolveBrowserProvider,
    gives: { enabled: true, placement: "host-machine", mode: "interactive" },
  },
]) {
  test(`${JSON.stringify(set)} gives ${JSON.stringify(gives)}`, () => {
    // Set inside the test, not while the table is looped over, since all cases are registered
    // before their variables are needed.
    Object.assign(process.env, set);
    assert.deepEqual(read(), gives);
  });
}

test("a read-only server offers no write and takes no files", () => {
  const approval = { mode: "manual", timeoutMs: 1 };
  // Holds just the fields that `buildCapabilities` reads. The blank address counts as none, so no
  // engine proxy is reported.
  const config = { readOnly: true, approval, workspaces: [{ baseUrl: " " }] };
  const document = buildCapabilities(config as ServerConfig);
  for (const area of ["skills", "plugins", "mcp", "commands", "config"] as const) {
    assert.deepEqual([document[area].read, document[area].write], [true, false]);
  }
  // The inbox is on by default, but being read-only overrides that.
  assert.equal(document.toolProviders.files.injection, false);
  assert.equal(document.proxy.opencode, false);
});
