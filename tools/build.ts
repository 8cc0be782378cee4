// Bundles what ships into dist/: the desktop shell with its bridge scripts, the server by itself, and
// the engine plugins. What a program loads later lies in files of its own.
import { globSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { settingsToBake } from "@ombrelay/foundation/build/bake-build-settings";
import { type BuildOptions, build } from "esbuild";
import { bundleBridgeScripts } from "../apps/desktop/shell/bridge/bundle-scripts.ts";
import { INTERVIEWER_TEXT } from "../apps/desktop/shell/support/interviewer-instructions.ts";
import { PROMPT_SECTIONS } from "../apps/server/src/agent/prompts/section-texts.ts";
import { readKit } from "../apps/server/src/features/artifacts/pages/compiler/kit.ts";
import { readPageTexts } from "../apps/server/src/features/diagnostic-page/page-files.ts";
import { shipPageLibrary, shipPagePackages } from "./ship-pages.ts";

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
    __BUNDLED__: "true",
    __BUILD_SETTINGS__: JSON.stringify(settingsToBake(process.env)),
    __DIAGNOSTIC_PAGE__: JSON.stringify(readPageTexts()),
    __INTERVIEWER_TEXT__: JSON.stringify(INTERVIEWER_TEXT),
    __PAGE_KIT__: JSON.stringify(readKit()),
    __PROMPT_SECTIONS__: JSON.stringify(PROMPT_SECTIONS),
  },
};

const program: BuildOptions = {
  ...common,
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
};

const readers = join(server, "agent/attachment-extractors");

/** Each worker is one whole file: a package keeps it outside the archive that holds the chunks. */
const buildWorkers = (outdir: string, entryPoints: Record<string, string>) =>
  build({ ...program, splitting: false, outdir, entryPoints });

// Lies beside each program that reads PDFs: the conversion worker, and the engine plugins.
const pdfWorker = { "pdf-worker": join(readers, "pdf/pdf-worker.ts") };

rmSync(dist, { recursive: true, force: true });
mkdirSync(dist);
await Promise.all([
  build({ ...program, entryPoints: { "ombrelay-server": join(server, "cli.ts") } }),
  build({
    ...program,
    entryPoints: { "ombrelay-desktop": join(root, "apps/desktop/shell/main.ts") },
    // The runtime brings the first; the second is native code, which a package unpacks beside the app.
    external: ["electron", "@lydell/node-pty"],
  }),
  buildWorkers(dist, {
    ...pdfWorker,
    "convert-worker": join(readers, "convert-worker.ts"),
    "page-compile-worker": join(server, "features/artifacts/pages/page-compile-worker.ts"),
  }),
  buildWorkers(join(dist, "opencode-plugins"), pdfWorker),
  shipPagePackages(server, dist),
  shipPageLibrary(join(dist, "resources")),
  bundleBridgeScripts(dist, common.define),
  build({
    ...common,
    entryPoints: globSync(join(server, "opencode-plugins/ombrelay-*.ts")).filter(
      (path) => !path.endsWith(".test.ts"),
    ),
    outdir: join(dist, "opencode-plugins"),
  }),
]);
console.log(
  "Built dist/ombrelay-desktop.mjs, dist/ombrelay-server.mjs, their workers, the engine plugins and what pages need.",
);
