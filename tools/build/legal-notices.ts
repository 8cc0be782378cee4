// The text behind Help > legal notices, made from the licence files of the packages that ship.
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { readManifest } from "../../apps/server/src/features/artifacts/pages/compiler/packages.ts";

/**
 * The word must end the name or be followed by a dot, underscore or hyphen: "LICENSE",
 * "licence.md" and "COPYING-MIT" match, "licenses.txt" doesn't.
 */
const LICENCE_FILE = /^(?:licen[cs]e|copying|notice)(?:$|[._-])/i;
const RULE = `\n\n${"-".repeat(80)}\n\n`;

export function legalNotices(appName: string, packageFolders: string[]): string {
  const opening = `${appName} contains the following software of others.
The licences of the libraries for published pages are in "LICENSES.txt" under "artifact-lib", in the
app's resources. Those of the desktop runtime come with its program.`;
  // One package may be listed twice, as bundled and as shipped. Equal notices collapse here, and
  // sorting then keeps the text independent of the bundling order.
  const notices = new Set(packageFolders.map(noticeOf));
  return `${[opening, ...[...notices].sort()].join(RULE)}\n`;
}

function noticeOf(folder: string): string {
  const { name, version, license } = readManifest(folder);
  const texts = readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && LICENCE_FILE.test(entry.name))
    .map((entry) => readFileSync(join(folder, entry.name), "utf8").trim());
  // A `license` that isn't a string is left out of the heading. A package without licence files
  // contributes its heading alone.
  const heading = `${name} ${version}${typeof license === "string" ? ` (${license})` : ""}`;
  return [heading, ...texts].join("\n\n");
}
