// The bundler, run from its WebAssembly build on this thread, so that no program must be unpacked
// from the app's archive and started.
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type * as Esbuild from "esbuild-wasm";
import { fromBundlerPath, type Packages, packageOfFile, toBundlerPath } from "./packages.ts";
import { createPagePlugins, KIT_NAMESPACE, PAGE_NAMESPACE } from "./page-plugin.ts";

export const BUNDLER_PACKAGE = "esbuild-wasm";

export const BUILD_OPTIONS = {
  bundle: true,
  write: false,
  format: "iife",
  platform: "browser",
  target: "es2020",
  minify: true,
  jsx: "automatic",
  // The notices comment names the licences instead.
  legalComments: "none",
  metafile: true,
  define: { "process.env.NODE_ENV": '"production"' },
  logLevel: "silent",
} as const satisfies Esbuild.BuildOptions;

const ENTRY = "entry.jsx";

/** Node has it, but only the typings for browsers say so. */
declare const WebAssembly: { compile(bytes: Uint8Array): Promise<object> };

type Bundle = ReturnType<typeof packagesOf> & { script: string; kitSources: string[] };

/** `line` is the one of the page's code that is to blame. */
export type BundleFailure = { error: string; line?: number | undefined };

export type Bundler = ReturnType<typeof createBundler>;

export function createBundler(packages: Packages) {
  const pluginFor = createPagePlugins(packages);
  let started: Promise<typeof Esbuild> | undefined;
  const bundler = () => (started ??= start(packages.folderOf(BUNDLER_PACKAGE)));

  return {
    /** Packs `entry`, which imports `code` as "brivane-page", into one script. */
    async bundle(entry: string, code: string): Promise<Bundle | BundleFailure> {
      const { build } = await bundler();
      const kitSources: string[] = [];
      const resolveDir = toBundlerPath(packages.serverFolder);
      const built = await build({
        ...BUILD_OPTIONS,
        stdin: { contents: entry, sourcefile: ENTRY, loader: "jsx", resolveDir },
        plugins: [pluginFor(code, kitSources)],
      }).catch((failure: Partial<Esbuild.BuildFailure>) => failureOf(failure.errors));
      if ("error" in built) return built;
      const script = inlineScript(built.outputFiles[0]?.text ?? "");
      return { script, kitSources, ...packagesOf(built.metafile) };
    },

    async minifyCss(css: string) {
      const { transform } = await bundler();
      return (await transform(css, { loader: "css", minify: true, legalComments: "none" })).code;
    },
  };
}

async function start(folder: string): Promise<typeof Esbuild> {
  // The build for Node starts a child process. The one for browsers doesn't, but it expects `self`.
  Object.assign(globalThis, { self: globalThis });
  const esbuild: typeof Esbuild = createRequire(import.meta.url)(join(folder, "lib/browser.js"));
  const wasmModule = await WebAssembly.compile(readFileSync(join(folder, "esbuild.wasm")));
  await esbuild.initialize({ wasmModule, worker: false });
  return esbuild;
}

/** "</script" would end the element, and after "<!--" a "<script" would keep it from ending. */
const inlineScript = (script: string) =>
  script.replace(/<(?=\/script)/gi, "<\\").replaceAll("<!--", "<!\\x2d-");

/** Whose code reached the script. A module that was dropped whole doesn't count. */
function packagesOf({ outputs }: Esbuild.Metafile) {
  const inputs = Object.values(outputs)
    .flatMap((output) => Object.entries(output.inputs))
    .flatMap(([path, { bytesInOutput }]) => (bytesInOutput > 0 ? path : []));
  return {
    // The paths are relative to the bundler's working folder, which is the root.
    packageFolders: inputs
      .flatMap((path) => packageOfFile(path) ?? [])
      .map((folder) => fromBundlerPath(folder.replace(/^\/?/, "/"))),
    usesKit: inputs.some((path) => path.startsWith(`${KIT_NAMESPACE}:`)),
  };
}

function failureOf([first]: Esbuild.Message[] = []): BundleFailure {
  if (!first) return { error: "The page could not be compiled." };
  const { file, line } = first.location ?? {};
  // All that the entry asks of the page is its default export.
  if (file?.endsWith(ENTRY)) {
    return {
      error:
        'The page could not be compiled: it has no default export. Write "export default" before the component to show.',
    };
  }
  // A line of another module, such as the entry, would be looked for in the page.
  if (!file?.startsWith(`${PAGE_NAMESPACE}:`)) {
    return { error: `The page could not be compiled: ${first.text}` };
  }
  return { error: `The page could not be compiled (line ${line}): ${first.text}`, line };
}
