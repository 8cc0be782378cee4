// Who may import whom. ARCHITECTURE.md tells why; the test beside this file holds the code to it.
import { globSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";

/** The server's rooms: each may import values only from those above it. */
const SERVER_ROOMS = [
  "desktop-slots",
  "http",
  "engine/api",
  "state",
  "added-folders",
  "workspaces",
  "changes",
  "files",
  "engine/environment",
  "skills",
  "connectors",
  "prompts",
  "models",
  "opencode-plugins",
  "engine/configuration",
  "engine/hosting",
  "engine/proxy",
  "telemetry",
  "project-transfer",
  "extensions",
  "diagnostic-page",
  "routes",
  "start",
];

/** Which workspace packages' code may import which others, by folder. */
const PACKAGES: Record<string, { name: string; mayImport: string[] }> = {
  "packages/foundation": { name: "@ombrelay/foundation", mayImport: [] },
  "packages/types": { name: "@ombrelay/types", mayImport: ["@ombrelay/foundation"] },
  "packages/skills": { name: "@ombrelay/skills", mayImport: ["@ombrelay/foundation"] },
  "packages/telemetry": { name: "@ombrelay/telemetry", mayImport: ["@ombrelay/foundation"] },
  "apps/server": {
    name: "ombrelay-server",
    mayImport: [
      "@ombrelay/foundation",
      "@ombrelay/types",
      "@ombrelay/skills",
      "@ombrelay/telemetry",
    ],
  },
  "apps/desktop": {
    name: "ombrelay-desktop",
    mayImport: [
      "@ombrelay/foundation",
      "@ombrelay/types",
      "@ombrelay/skills",
      "@ombrelay/telemetry",
      "ombrelay-server",
    ],
  },
  "stand-ins/engine": { name: "opencode-stand-in", mayImport: [] },
  "stand-ins/cloud": { name: "cloud-stand-in", mayImport: [] },
};

export type Import = { file: string; specifier: string };

const IMPORT =
  /^\s*(?:import|export)\s+(?!type\b)(?:[^;"']*?\sfrom\s+)?"([^"]+)"|\bimport\(\s*"([^"]+)"\s*\)/gm;

/** What a file's code imports at run time: types are left out. */
export const importsOf = (text: string): string[] =>
  [...text.matchAll(IMPORT)].map((found) => (found[1] ?? found[2]) as string);

const isInServerFolder = (file: string) => /^apps\/server\/src\/.+\//.test(file);

const roomOf = (file: string) => {
  const inside = file.replace(/^apps\/server\/src\//, "");
  if (inside === file) return undefined;
  return SERVER_ROOMS.find((room) => inside.startsWith(`${room}/`));
};

/** Why the import is not allowed, or nothing. */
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
  const target = join(dirname(file), specifier).replaceAll("\\", "/");
  if (!target.startsWith(`${folder}/`)) return "a relative import may not leave its package";
  const [from, to] = [roomOf(file), roomOf(target)];
  if ((!from && isInServerFolder(file)) || (!to && isInServerFolder(target))) {
    return "a folder of the server is missing from SERVER_ROOMS";
  }
  if (from && to && SERVER_ROOMS.indexOf(to) > SERVER_ROOMS.indexOf(from)) {
    return `the room ${from} stands above ${to} and may import only its types`;
  }
  if (from && !to && /\/src\/(index|cli)\.ts$/.test(target)) return "no room imports the face";
  return undefined;
}

/** Every run-time import of the repository's own code; tests may import what they like. */
export function allImports(root: string): Import[] {
  return globSync(["packages/**/*.ts", "apps/**/*.ts", "stand-ins/**/*.ts"], {
    cwd: root,
    exclude: (path) => /node_modules|(^|\/)dist(\/|$)/.test(path),
  })
    .filter((path) => !/\.(test|d)\.ts$/.test(path) && !path.includes("testing/"))
    .flatMap((path) => {
      const file = relative(root, join(root, path)).replaceAll("\\", "/");
      return importsOf(readFileSync(join(root, path), "utf8")).map((specifier) => ({
        file,
        specifier,
      }));
    });
}
