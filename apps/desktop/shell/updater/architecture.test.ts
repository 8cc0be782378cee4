/*
 * Resolves the architecture of an x64 app on an x86_64 machine, with each row changing the
 * platform, the environment or the download base. The program runner and the fetch are stubbed,
 * and only the fields that a row names are compared.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveArchitectureInfo } from "./architecture.ts";

const base = "https://get.example";
/**
 * The carriage returns and the quotes must both be stripped by the parser. The zip comes first, so
 * the disk image can win only by its ending.
 */
const manifest = "files:\r\n  - url: a-arm64-1.zip\r\n  - url: 'a-arm64-1.dmg'\r\n    size: 1\r\n";

for (const [what, given, expected] of [
  [
    "an Intel build on Apple silicon is offered the disk image",
    { platform: "darwin" },
    { appArchLabel: "Intel", mismatch: true, downloadUrl: `${base}/a-arm64-1.dmg` },
  ],
  [
    "a release build offers nothing",
    { platform: "darwin", downloadBase: "" },
    { systemArchLabel: "ARM", mismatch: false, downloadUrl: "" },
  ],
  [
    "without a manifest the address is the usual name",
    { platform: "win32", env: { PROCESSOR_ARCHITEW6432: "ARM64" } },
    { platform: "windows", mismatch: false, downloadUrl: `${base}/app-win-arm64-1.0.0.exe` },
  ],
] as const) {
  test(what, async (t) => {
    t.mock.method(console, "warn", () => {});
    const info = await resolveArchitectureInfo({
      env: {},
      arch: "x64",
      machine: "x86_64",
      version: "1.0.0",
      artifactPrefix: "app",
      downloadBase: base,
      releaseUrl: "",
      // Stands for a translated process, which only the darwin rows ask about.
      run: async () => ({ stdout: "1\n" }),
      fetchImpl: async (url) =>
        new Response(manifest, { status: url === `${base}/latest-mac.yml` ? 200 : 404 }),
      ...given,
    });
    assert.partialDeepStrictEqual(info, expected);
  });
}
