// Lays one edition out as a project of electron-builder:
//   app/         becomes the app's archive and its unpacked twin
//   resources/   what ships beside them
//   release/     where the packager puts the installers and the update manifests
import { cpSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { settingsToBake } from "@ombrelay/foundation/build/bake-build-settings";
import { identitiesOf, resolveIdentity } from "@ombrelay/foundation/build/build-identity";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import desktop from "../../apps/desktop/package.json" with { type: "json" };
import { checkReleaseKey } from "../../apps/desktop/shell/updater/release-key.ts";
import workspace from "../../package.json" with { type: "json" };
import { DESKTOP } from "../start/places.ts";
import { bundleDesktop, DESKTOP_ENTRY, UNPACKED } from "./bundles.ts";
import { legalNotices } from "./legal-notices.ts";
import {
  ENTITLEMENTS,
  packagerSettings,
  RELEASE_FOLDER,
  updateClientSettings,
} from "./packager-settings.ts";
import { PROGRAMS_VARIABLE, shipPrograms } from "./programs.ts";
import { linkTree } from "./ship-packages.ts";
import { shipPageResources } from "./ship-pages.ts";

const ICONS = ["icon.png", "icon.ico", "icon.icns", "icon-macos.png"];

/** `env` holds the builder's variables. `missing` names the programs that weren't handed in. */
export async function layOutEdition(folder: string, env: Environment) {
  const settings = settingsToBake(env);
  await checkReleaseKey(settings);
  const identity = resolveIdentity(settings.identityKey, identitiesOf(settings));
  const name = settings.brandName || identity.displayName;
  const feed = settings.updateFeedStable;
  const { version } = desktop;
  const app = join(folder, "app");
  const resources = join(folder, "resources");

  const packages = await bundleDesktop({ app, resources }, settings);
  packages.push(...(await shipPageResources(resources)));
  const own = (path: string, to = path) =>
    cpSync(join(DESKTOP, "resources", path), join(resources, to), { recursive: true });
  own("skills");
  for (const icon of ICONS) own(join(identity.iconFolder, icon));
  own(join(identity.iconFolder, "icon.icns"), "icon.icns");
  const programs = environmentValue(env, PROGRAMS_VARIABLE);
  const missing = shipPrograms(
    programs && resolve(env["INIT_CWD"] ?? ".", programs),
    resources,
    identity,
  );

  const manifest = { name: identity.packageName, version, private: true };
  const electronVersion = workspace.devDependencies.electron;
  const files = {
    // Without workspaces of its own, the packager would look upwards and pack the whole repository.
    "package.json": { ...manifest, workspaces: [] },
    "electron-builder.json": packagerSettings({ identity, name, feed, electronVersion }),
    ...ENTITLEMENTS,
    "app/package.json": {
      ...manifest,
      productName: name,
      description: "An AI agent for your files",
      author: "Brivane",
      desktopName: `${identity.desktopName}.desktop`,
      type: "module",
      main: `${DESKTOP_ENTRY}.mjs`,
    },
    "resources/app-update.yml": updateClientSettings(identity, feed),
    "resources/legal/OMBRELAY-LICENSE.txt": legalNotices(name, packages),
    // No package.json of a folder above the installed app may decide how the plugins are read.
    "resources/opencode-plugins/package.json": { type: "module" },
    [`${RELEASE_FOLDER}/app-version.json`]: { version },
  };
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    const text = typeof content === "string" ? content : `${JSON.stringify(content, null, 2)}\n`;
    writeFileSync(join(folder, path), text);
  }
  return { identity, name, missing };
}

/**
 * Puts a laid-out edition into `resources` as the packager would, but with the archive as a plain
 * folder. Returns what `launchApp` of the desktop stand-in needs.
 */
export function installEdition(folder: string, resources: string) {
  const app = join(resources, "app.asar");
  linkTree(join(folder, "resources"), resources);
  linkTree(join(folder, "app"), app);
  const twin = `${app}.unpacked`;
  mkdirSync(twin);
  for (const name of UNPACKED) linkTree(join(app, name), join(twin, name));
  return { app, resources, packaged: true };
}
