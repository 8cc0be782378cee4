// Who may import whom. ARCHITECTURE.md explains the layers; the test beside this file enforces them.
import { globSync, readFileSync } from "node:fs";
import { posix } from "node:path";

/** The server's layers, lowest first. A file imports only from its own layer and those before it. */
const SERVER_LAYERS = [
  "core",
  "agent",
  "opencode-plugins",
  "engine",
  "features",
  "routes",
  "start",
];

const SHARED = [
  "@ombrelay/foundation",
  "@ombrelay/types",
  "@ombrelay/skills",
  "@ombrelay/telemetry",
  "@ombrelay/page-library",
];

/** The workspace packages by folder, and which of the others each may import. */
const PACKAGES: Record<string, { name: string; mayImport: string[] }> = {
  "packages/foundation": { name: "@ombrelay/foundation", mayImport: [] },
  "packages/types": { name: "@ombrelay/types", mayImport: ["@ombrelay/foundation"] },
  "packages/skills": { name: "@ombrelay/skills", mayImport: ["@ombrelay/foundation"] },
  "packages/telemetry": { name: "@ombrelay/telemetry", mayImport: ["@ombrelay/foundation"] },
  "packages/page-library": {
    name: "@ombrelay/page-library",
    mayImport: ["@ombrelay/foundation"],
  },
  "packages/ombrelay-ui-mcp": { name: "ombrelay-ui-mcp", mayImport: SHARED },
  "apps/server": { name: "ombrelay-server", mayImport: SHARED },
  "apps/desktop": { name: "ombrelay-desktop", mayImport: [...SHARED, "ombrelay-server"] },
  "stand-ins/engine": { name: "opencode-stand-in", mayImport: [] },
  "stand-ins/cloud": { name: "cloud-stand-in", mayImport: ["@ombrelay/page-library"] },
  "stand-ins/desktop": { name: "desktop-stand-in", mayImport: ["@ombrelay/foundation"] },
  "stand-ins/page": { name: "page-stand-in", mayImport: ["@ombrelay/types"] },
  "stand-ins/computer-use": { name: "computer-use-stand-in", mayImport: [] },
};

export type Import = { file: string; specifier: string; typeOnly?: boolean };

const IMPORT =
  /^\s*(?:import|export)\s+(type\s)?(?:[^;"']*?\sfrom\s+)?"([^"]+)"|\bimport\(\s*"([^"]+)"\s*\)/gm;

/** What a file imports, types included. */
export const importsOf = (text: string): Omit<Import, "file">[] =>
  [...text.matchAll(IMPORT)].map(([, type, named, dynamic]) => ({
    specifier: (named ?? dynamic) as string,
    typeOnly: type !== undefined,
  }));

/** The file of this repository that an import names; undefined for any other package. */
export function fileOf({ file, specifier }: Import): string | undefined {
  if (specifier.startsWith(".")) return posix.join(file, "..", specifier);
  const shared = /^@ombrelay\/([^/]+)(?:\/(.+))?$/.exec(specifier);
  return shared ? `packages/${shared[1]}/src/${shared[2] ?? "index"}.ts` : undefined;
}

/** Why the import is not allowed, or undefined when it is. */
export function judgeImport({ file, specifier }: Import): string | undefined {
  const folder = Object.keys(PACKAGES).find((path) => file.startsWith(`${path}/`));
  const own = folder ? PACKAGES[folder] : undefined;
  if (!folder || !own) return undefined;
  if (!specifier.startsWith(".")) {
    const other = Object.values(PACKAGES).find(
      ({ name }) => specifier === name || specifier.startsWith(`${name}/`),
    );
    if (!other || other === own || own.mayImport.includes(other.name)) return undefined;
    return `${own.name} may not import ${other.name}`;
  }
  const target = posix.join(file, "..", specifier);
  if (!target.startsWith(`${folder}/`)) return "a relative import may not leave its package";
  return folder === "apps/desktop" ? judgeInShell(file, target) : judgeInServer(file, target);
}

function judgeInServer(file: string, target: string): string | undefined {
  const [from, to] = [file, target].map((path) => /^apps\/server\/src\/([^/]+)\//.exec(path)?.[1]);
  const unknown = [from, to].find((layer) => layer && !SERVER_LAYERS.includes(layer));
  if (unknown) return `${unknown} is not one of the server's layers`;
  if (!from) return undefined;
  if (!to) return /\/src\/(index|cli)\.ts$/.test(target) ? "no layer imports an entry" : undefined;
  const isHigher = SERVER_LAYERS.indexOf(to) > SERVER_LAYERS.indexOf(from);
  return isHigher ? `the layer ${from} may not import from the higher layer ${to}` : undefined;
}

/** The shell has two layers: `start`, which puts the modules together, and the modules. */
function judgeInShell(file: string, target: string): string | undefined {
  const [from, to] = [file, target].map(
    (path) => /^apps\/desktop\/shell\/([^/]+)\//.exec(path)?.[1],
  );
  return from && from !== "start" && to === "start" ? `${from} may not import start` : undefined;
}

/** The import cycles among `imports`, each as its files in order, ending with the first again. */
export function findCycles(imports: readonly Import[]): string[][] {
  const byFile = Map.groupBy(imports, ({ file }) => file);
  const visited = new Set<string>();
  const cycles: string[][] = [];
  const visit = (file: string, path: string[]) => {
    if (path.includes(file)) cycles.push([...path.slice(path.indexOf(file)), file]);
    if (visited.has(file)) return;
    visited.add(file);
    for (const target of new Set(byFile.get(file)?.map(fileOf))) {
      if (target) visit(target, [...path, file]);
    }
  };
  for (const file of byFile.keys()) visit(file, []);
  return cycles;
}

/** Every import of the repository's own code. Tests and their helpers may import what they like. */
export function allImports(root: string): Import[] {
  return globSync("{packages,apps,stand-ins}/**/*.{ts,tsx}", {
    cwd: root,
    exclude: (path) => /node_modules|(^|\/)dist(\/|$)/.test(path),
  })
    .map((path) => path.replaceAll("\\", "/"))
    .filter((file) => !/\.(test|d)\.ts$/.test(file) && !file.includes("testing/"))
    .flatMap((file) =>
      importsOf(readFileSync(posix.join(root, file), "utf8")).map((one) => ({ file, ...one })),
    );
}
