// What ships beside the app but is made elsewhere: the engine, its tools, and the window's page.
import { cpSync, existsSync, realpathSync } from "node:fs";
import { join } from "node:path";
import type { AppIdentity } from "@ombrelay/foundation/build/build-identity";
import { targetTriple } from "@ombrelay/foundation/build/target-triple";

export const PROGRAMS_VARIABLE = "DESKTOP_PROGRAMS_DIR";

export const programName = (name: string, platform = process.platform) =>
  `${name}-${targetTriple(platform)}${platform === "win32" ? ".exe" : ""}`;

/** Each by its path in the resources, and in the folder that it is taken from. Any one name will do. */
function programsOf(identity: AppIdentity, platform: NodeJS.Platform): string[][] {
  const harness = programName("plenvo-harness", platform);
  return [
    [programName("opencode", platform)],
    [programName("rg", platform)],
    [harness, harness.replace(`-${targetTriple(platform)}`, "")],
    [`engine-plugin/${targetTriple(platform)}`],
    ["app-dist"],
    ...(platform === "darwin" ? [[`helpers/${identity.computerUseAppFileName}`]] : []),
  ];
}

/** Returns the names of those that the folder lacks; without a folder, all of them. */
export function shipPrograms(from: string | undefined, resources: string, identity: AppIdentity) {
  if (from && !existsSync(from)) {
    throw new Error(`${PROGRAMS_VARIABLE} names ${from}, but there is no such folder.`);
  }
  const missing: string[] = [];
  for (const names of programsOf(identity, process.platform)) {
    const found = from && names.find((name) => existsSync(join(from, name)));
    if (!found) {
      missing.push(names[0]!);
      continue;
    }
    // A link may stand for the program. Links inside the helper's bundle are part of its signature.
    cpSync(realpathSync(join(from, found)), join(resources, found), {
      recursive: true,
      verbatimSymlinks: true,
      filter: (path) => !path.endsWith(".map"),
    });
  }
  return missing;
}
