// `npm run build [-- --out DIR]`: the server by itself, and each edition laid out for the packager.
import { join, relative, resolve } from "node:path";
import { parseArgs } from "node:util";
import { settingsToBake } from "@ombrelay/foundation/build/bake-build-settings";
import { IDENTITIES, IDENTITY_ENV_KEY } from "@ombrelay/foundation/build/build-identity";
import { environmentValue } from "@ombrelay/foundation/process/environment-values";
import { ROOT } from "../start/places.ts";
import { bundleServer } from "./bundles.ts";
import { layOutEdition } from "./edition.ts";
import { replaceBuild } from "./output-folder.ts";
import { PROGRAMS_VARIABLE } from "./programs.ts";

// A failure anywhere in `run` ends here as one line on the console. Setting `exitCode` lets Node
// finish by itself and still report 1.
try {
  await run();
} catch (error) {
  console.error(`The build failed. ${(error as Error).message}`);
  process.exitCode = 1;
}

async function run() {
  const { env } = process;
  // Parsing is strict, so an unknown option or a stray argument throws before a folder is touched.
  const { values } = parseArgs({ options: { out: { type: "string" } } });
  // npm changes into the repository's folder first.
  const callersFolder = environmentValue(env, "INIT_CWD") ?? process.cwd();
  const out = values.out ? resolve(callersFolder, values.out) : join(ROOT, "dist");
  const settings = settingsToBake(env);
  // With the identity variable set, one edition is laid out; otherwise each key of `IDENTITIES`
  // gets its own.
  const keys = environmentValue(env, IDENTITY_ENV_KEY)
    ? [settings.identityKey]
    : Object.keys(IDENTITIES);

  // Editions can lack the same program, and the set names it once.
  const missing = new Set<string>();
  // If this callback throws, `replaceBuild` discards the half-made folder and the previous build
  // stays in place.
  await replaceBuild(out, async (folder) => {
    await bundleServer(folder, settings);
    for (const key of keys) {
      const place = join(folder, "packaged", key);
      // `layOutEdition` bakes its settings anew from the environment it is given, so overriding
      // the key here is what makes the editions differ.
      const edition = await layOutEdition(place, { ...env, [IDENTITY_ENV_KEY]: key });
      for (const name of edition.missing) missing.add(name);
    }
  });

  const built = ["ombrelay-server.mjs", ...keys.map((key) => `packaged/${key}`)];
  console.log(`Built ${built.join(", ")} in ${relative(callersFolder, out)}.`);
  // Missing programs are only reported: the build still counts as a success.
  if (missing.size > 0) {
    console.log(
      `Missing from the packaged app: ${[...missing].join(", ")}. Name the folder that holds them in ${PROGRAMS_VARIABLE}.`,
    );
  }
  if (!settings.oidcClientId) {
    console.log("Nobody can sign in to this build, since DESKTOP_OIDC_CLIENT_ID is not set.");
  }
}
