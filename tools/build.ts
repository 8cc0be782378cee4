// Bundles what ships into dist/: the server, with what it loads later in files of their own, and its
// engine plugins.
import { globSync, rmSync } from "node:fs";
import { join } from "node:path";
import { settingsToBake } from "@ombrelay/foundation/build/bake-build-settings";
import { type BuildOptions, build } from "esbuild";
import { PROMPT_SECTIONS } from "../apps/server/src/agent/prompts/section-texts.ts";
import { readPageTexts } from "../apps/server/src/features/diagnostic-page/page-files.ts";

const root = join(import.meta.dirname, "..");
const dist = join(root, "dist");
const server = join(root, "apps/server/src");

const common: BuildOptions = {
  bundle: true,
  platform: "node",
  target: "node24",
  format: "esm",
  legalComments: "none",
  // Some packages offer CommonJS with requires that a bundler can't follow.
  mainFields: ["module", "main"],
  logLevel: "warning",
  define: {
    __BUILD_SETTINGS__: JSON.stringify(settingsToBake(process.env)),
    __DIAGNOSTIC_PAGE__: JSON.stringify(readPageTexts()),
    __PROMPT_SECTIONS__: JSON.stringify(PROMPT_SECTIONS),
  },
};

rmSync(dist, { recursive: true, force: true });
await Promise.all([
  build({
    ...common,
    entryPoints: { "ombrelay-server": join(server, "cli.ts") },
    outdir: dist,
    outExtension: { ".js": ".mjs" },
    minifySyntax: true,
    splitting: true,
    // Its form for Node is CommonJS, which is loaded whole.
    alias: { yaml: join(root, "node_modules/yaml/browser/index.js") },
    // Some packages are CommonJS and ask for the runtime's own modules by require.
    banner: {
      js: 'import { createRequire as makeRequire } from "node:module"; const require = makeRequire(import.meta.url);',
    },
  }),
  build({
    ...common,
    entryPoints: globSync(join(server, "opencode-plugins/ombrelay-*.ts")).filter(
      (path) => !path.endsWith(".test.ts"),
    ),
    outdir: join(dist, "opencode-plugins"),
  }),
]);
console.log("Built dist/ombrelay-server.mjs and its engine plugins.");
