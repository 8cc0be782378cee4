// The files of the library, made from the installed packages. All lie in one flat folder.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, dirname, join } from "node:path";
import { BUNDLE_FONTS, type BundleFont, fontIdOf, fontStylesheetOf } from "./fonts.ts";

export const LIBRARY_VERSION = "v2";

/** From a file's name to a function that reads or makes its content. */
export type LibraryFiles = Map<string, () => Buffer | string>;

type Entry = {
  file: string;
  /** The package, and its files that are joined into this one. */
  from: [name: string, ...paths: string[]];
  use: string;
  /** Switches a security option off for good. */
  lock?: [setting: RegExp, replacement: string];
};

const HIGHLIGHT = "@highlightjs/cdn-assets";

const ENTRIES: Entry[] = [
  { file: "d3.js", from: ["d3", "dist/d3.min.js"], use: "The global d3." },
  { file: "dompurify.js", from: ["dompurify", "dist/purify.min.js"], use: "The global DOMPurify." },
  { file: "highlight.js", from: [HIGHLIGHT, "highlight.min.js"], use: "The global hljs." },
  { file: "highlight-light.css", from: [HIGHLIGHT, "styles/a11y-light.min.css"], use: "A theme." },
  { file: "highlight-dark.css", from: [HIGHLIGHT, "styles/a11y-dark.min.css"], use: "A theme." },
  {
    file: "katex.js",
    from: ["katex", "dist/katex.min.js", "dist/contrib/auto-render.min.js"],
    use: "The globals katex and renderMathInElement. Needs katex.css.",
    lock: [/\bthis\.trust\?this\.trust\(\w+\):this\.trust\b/, "this.trust&&false"],
  },
  { file: "katex.css", from: ["katex", "dist/katex.min.css"], use: "The styles of katex.js." },
  // From version 1 on it lacks the companies' logos, which many pages show.
  { file: "lucide.js", from: ["lucide", "dist/umd/lucide.min.js"], use: "The global lucide." },
  {
    file: "mermaid.js",
    from: ["mermaid", "dist/mermaid.min.js"],
    use: "The global mermaid.",
    // This version has no HTML labels and no sanitiser to configure: only the level is left, always "strict".
    lock: [/([\w$]+)==="loose"\|\|\1==="stricter"/, "false"],
  },
  { file: "papaparse.js", from: ["papaparse", "papaparse.min.js"], use: "The global Papa." },
  { file: "three.module.js", from: ["three", "build/three.module.js"], use: "A module." },
  {
    file: "three.core.js",
    from: ["three", "build/three.core.js"],
    use: "Part of three.module.js.",
  },
];

/** Reads the stylesheets, which name the font files. Everything else is read when it is asked for. */
export function libraryFiles(): LibraryFiles {
  const entries = [...ENTRIES, ...BUNDLE_FONTS.map(fontEntry)];
  const files: LibraryFiles = new Map();
  for (const entry of entries) {
    const css = entry.file.endsWith(".css") ? flatStylesheet(entry, files) : undefined;
    files.set(entry.file, () => css ?? script(entry));
  }
  files.set("data.md", () => readFileSync(new URL("../data.md", import.meta.url)));
  const uses = new Map(entries.map(({ file, use }) => [file, use]));
  const listed = Array.from(files.keys(), (file) => ({ file, use: uses.get(file) }));
  const manifest = { version: LIBRARY_VERSION, files: listed.sort((a, b) => +!a.use - +!b.use) };
  return files
    .set("manifest.json", () => JSON.stringify(manifest))
    .set("LICENSES.txt", () =>
      [...new Set(entries.map(({ from }) => from[0]))].map(licenceOf).join("\n\n"),
    );
}

function fontEntry(family: BundleFont): Entry {
  const name = `@fontsource/${fontIdOf(family)}`;
  const weights = readdirSync(packageFolder(name)).filter((file) =>
    /^\d+(-italic)?\.css$/.test(file),
  );
  return { file: fontStylesheetOf(family), from: [name, ...weights], use: `The font ${family}.` };
}

/** Keeps only each face's WOFF2 file, which is added to `files` and addressed beside the sheet. */
function flatStylesheet({ from: [name, ...paths] }: Entry, files: LibraryFiles): string {
  const flattened = (sheet: string) =>
    readFileSync(sheet, "utf8").replace(
      /src:\s*url\(([^)]+\.woff2)\)[^;}]*/g,
      (_, font: string) => {
        files.set(basename(font), () => readFileSync(join(dirname(sheet), font)));
        return `src:url(${basename(font)}) format("woff2")`;
      },
    );
  return paths.map((path) => flattened(join(packageFolder(name), path))).join("\n");
}

function script({ file, from: [name, ...paths], lock }: Entry): string {
  const texts = paths.map((path) => readFileSync(join(packageFolder(name), path), "utf8"));
  const text = texts.join("\n;");
  if (lock && !lock[0].test(text))
    throw new Error(`This version of ${name} needs a new lock for ${file}.`);
  return lock ? text.replace(...lock) : text;
}

function licenceOf(name: string): string {
  const read = (file: string) => readFileSync(join(packageFolder(name), file), "utf8").trim();
  const { version, license } = JSON.parse(read("package.json"));
  const files = readdirSync(packageFolder(name)).filter((file) =>
    /^(licen[sc]e|third.party)/i.test(file),
  );
  return [`== ${name} ${version} (${license}) ==`, ...files.map(read)].join("\n\n");
}

/** Found by its folder, since most of these packages export neither their manifest nor these files. */
function packageFolder(name: string): string {
  const places = createRequire(import.meta.url).resolve.paths(name) ?? [];
  const folder = places.map((place) => join(place, name)).find(existsSync);
  if (folder) return folder;
  throw new Error(`The page library needs the development package ${name}. Run npm install.`);
}
