// Bundles the code that ships. What a program loads later lies in files of its own.
import { globSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { BuildSettings } from "@ombrelay/foundation/build/build-settings";
import { type BuildOptions, build, type Plugin } from "esbuild";
import { bundleBridgeScripts } from "../../apps/desktop/shell/bridge/bundle-scripts.ts";
import { INTERVIEWER_TEXT } from "../../apps/desktop/shell/support/interviewer-instructions.ts";
import { LIBRARY_FILES } from "../../apps/server/src/agent/attachment-extractors/pdf/library-files.ts";
import { PROMPT_SECTIONS } from "../../apps/server/src/agent/prompts/section-texts.ts";
import { readKit } from "../../apps/server/src/features/artifacts/pages/compiler/kit.ts";
import { packageOfFile } from "../../apps/server/src/features/artifacts/pages/compiler/packages.ts";
import { readPageTexts } from "../../apps/server/src/features/diagnostic-page/page-files.ts";
import { DESKTOP, ROOT, SERVER } from "../start/places.ts";
import { linkTree, shipPackages } from "./ship-packages.ts";
import { pagePackages } from "./ship-pages.ts";

export const DESKTOP_ENTRY = "ombrelay-desktop";
/** Native code, which can't be bundled. */
export const NATIVE_PACKAGES = ["@lydell/node-pty"];

/** The files that `workerUrl` finds, by name. In a build, each lies beside whoever starts it. */
const workersIn = (folder: string) =>
  Object.fromEntries(
    globSync("**/*-worker.ts", { cwd: folder }).map((file) => [
      basename(file, ".ts"),
      join(folder, file),
    ]),
  );
/** The server and the engine plugins start these. */
const READER_WORKERS = workersIn(join(SERVER, "agent/attachment-extractors"));
const SERVER_WORKERS = workersIn(SERVER);
const DESKTOP_WORKERS = { ...SERVER_WORKERS, ...workersIn(join(DESKTOP, "shell")) };

/** What can't run from inside the app's archive, by its name in the app's folder. */
export const UNPACKED = [
  ...Object.keys(DESKTOP_WORKERS).map((name) => `${name}.mjs`),
  ...Object.keys(LIBRARY_FILES),
  "node_modules",
];

const MODULE: BuildOptions = {
  absWorkingDir: ROOT,
  bundle: true,
  platform: "node",
  target: "node24",
  format: "esm",
  // The legal notices carry the licences.
  legalComments: "none",
  // Some packages offer CommonJS with requires that a bundler can't follow.
  mainFields: ["module", "main"],
  logLevel: "warning",
};

export const PROGRAM: BuildOptions = {
  ...MODULE,
  outExtension: { ".js": ".mjs" },
  minifySyntax: true,
  splitting: true,
  // Its form for Node is CommonJS, which is loaded whole.
  alias: { yaml: join(ROOT, "node_modules/yaml/browser/index.js") },
  // Some packages are CommonJS and ask for the runtime's own modules by require.
  banner: {
    js: 'import { createRequire as makeRequire } from "node:module"; const require = makeRequire(import.meta.url);',
  },
};

export async function bundleServer(outdir: string, settings: BuildSettings): Promise<void> {
  const bundler = createBundler(settings);
  await Promise.all([
    bundler.program(
      outdir,
      { "ombrelay-server": join(SERVER, "cli.ts") },
      join(SERVER, "start/standalone.ts"),
    ),
    bundler.workers(outdir, SERVER_WORKERS),
    bundler.enginePlugins(outdir),
  ]);
  shipPackages(pagePackages(), SERVER, outdir);
}

/** Returns the folders of the packages whose code went into the two folders. */
export async function bundleDesktop(
  { app, resources }: { app: string; resources: string },
  settings: BuildSettings,
): Promise<string[]> {
  const bundler = createBundler(settings);
  await Promise.all([
    bundler.program(
      app,
      { [DESKTOP_ENTRY]: join(DESKTOP, "shell/main.ts") },
      join(DESKTOP, "shell/start/start.ts"),
    ),
    bundler.workers(app, DESKTOP_WORKERS),
    bundler.enginePlugins(resources),
    bundleBridgeScripts(app, bundler.define),
  ]);
  return [
    ...bundler.packages,
    ...shipPackages(pagePackages(), SERVER, app),
    ...shipPackages(NATIVE_PACKAGES, DESKTOP, app),
  ];
}

/**
 * A string is written in where it is used. An object would become a module that the bundler makes
 * every file import, so that each start would load it.
 */
const asJsonLiteral = (value: object) => JSON.stringify(JSON.stringify(value));

/**
 * Makes each of our files that a program loads later import the program's start, which has run by then.
 * So the bundler knows that whatever the two share is there already, and puts all that a start loads into
 * one file, in place of some eighty.
 */
const loadedAfter = (start: string): Plugin => ({
  name: "loaded-after",
  setup({ onResolve, onLoad, resolve }) {
    onResolve({ filter: /./ }, async ({ path, kind, ...from }) => {
      if (kind !== "dynamic-import") return;
      const found = await resolve(path, { ...from, kind: "import-statement" });
      const isOwn = !found.external && !packageOfFile(found.path);
      return isOwn && found.path !== start ? { path: found.path, namespace: "later" } : found;
    });
    onLoad({ filter: /./, namespace: "later" }, ({ path }) => {
      const [first, own] = [start, path].map((file) => JSON.stringify(file));
      return { contents: `import ${first}; export * from ${own};`, resolveDir: ROOT };
    });
  },
});

function createBundler(settings: BuildSettings) {
  const define = {
    __BUNDLED__: "true",
    __BUILD_SETTINGS__: asJsonLiteral(settings),
    __DIAGNOSTIC_PAGE__: asJsonLiteral(readPageTexts()),
    __INTERVIEWER_TEXT__: JSON.stringify(INTERVIEWER_TEXT),
    __PAGE_KIT__: asJsonLiteral(readKit()),
    __PROMPT_SECTIONS__: asJsonLiteral(PROMPT_SECTIONS),
  };
  const packages = new Set<string>();

  async function bundle(options: BuildOptions) {
    const { metafile } = await build({ ...options, define, metafile: true });
    for (const file of Object.values(metafile.outputs).flatMap(({ inputs }) =>
      Object.keys(inputs),
    )) {
      const folder = packageOfFile(file);
      // The bundler puts a word in brackets before a file that it replaced by nothing.
      if (folder && !file.startsWith("(")) packages.add(join(ROOT, folder));
    }
  }

  /** Each worker is one whole file: it lies outside the archive that holds the chunks. */
  async function workers(outdir: string, entryPoints: Record<string, string>) {
    await bundle({ ...PROGRAM, splitting: false, outdir, entryPoints });
    for (const [name, place] of Object.entries(LIBRARY_FILES)) {
      linkTree(place(), join(outdir, name));
    }
    packages.add(dirname(LIBRARY_FILES["pdf-maps"]()));
  }

  return {
    define,
    packages,
    workers,
    program: (outdir: string, entryPoints: Record<string, string>, start: string) =>
      bundle({
        ...PROGRAM,
        outdir,
        entryPoints,
        external: ["electron", ...NATIVE_PACKAGES],
        plugins: [loadedAfter(start)],
      }),
    async enginePlugins(beside: string) {
      const outdir = join(beside, "opencode-plugins");
      const entryPoints = globSync(join(SERVER, "opencode-plugins/ombrelay-*.ts")).filter(
        (path) => !path.endsWith(".test.ts"),
      );
      await Promise.all([
        bundle({ ...MODULE, entryPoints, outdir }),
        workers(outdir, READER_WORKERS),
      ]);
    },
  };
}
