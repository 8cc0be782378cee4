// `--packaged` and `--electron`: a test build of one edition, with the stand-in cloud's addresses baked
// in and the stand-in engine and page in place of the real ones.
import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import type { Cloud } from "cloud-stand-in";
import { build } from "esbuild";
import { writePage } from "page-stand-in";
import { NATIVE_PACKAGES, PROGRAM } from "../build/bundles.ts";
import { installEdition, layOutEdition } from "../build/edition.ts";
import { PROGRAMS_VARIABLE, programName } from "../build/programs.ts";
import { shipPackages } from "../build/ship-packages.ts";
import { Problem } from "./options.ts";
import { ROOT } from "./places.ts";

const ENGINE = join(ROOT, "stand-ins/engine/src");
const ENGINE_FOLDER = "stand-in-engine";

export type TestBuild = Awaited<ReturnType<typeof makeTestBuild>>;

/** Each start builds into a folder of its own, since another may be running from the same data. */
export async function makeTestBuild(data: string, cloud: Cloud, callers: Environment) {
  const builds = join(data, "packaged");
  // Comes first because it also creates `builds`, without which mkdtemp would fail. The process id
  // that opens the new folder's name is what a later start reads to tell whether the owner still
  // runs.
  await removeLeftovers(builds);
  const folder = await mkdtemp(join(builds, `${process.pid}-`));
  const project = join(folder, "project");
  const remove = () => rm(folder, { recursive: true, force: true, maxRetries: 10 });
  try {
    const [edition] = await Promise.all([
      layOutEdition(project, buildVariables(cloud, callers)),
      writePage(join(project, "resources", "app-dist")),
      addEngine(join(project, "resources")),
    ]);
    // Waits for all three steps above, so the page and the engine are in the project by the time
    // it is installed.
    const installed = installEdition(project, join(folder, "resources"));
    return { ...edition, folder, project, installed, remove };
  } catch (cause) {
    // The caller gets `remove` only on success, so a failed build has to delete its own folder
    // here.
    await remove();
    throw new Problem(`The build failed. ${(cause as Error).message}`, { cause });
  }
}

function buildVariables(cloud: Cloud, callers: Environment): Environment {
  const platform = new URL(cloud.platform).origin;
  return {
    BRIVANE_UPSTREAM_BASE: cloud.modelApi,
    BRIVANE_UPLOAD_ORIGIN: cloud.rail.uploadOrigin,
    BRIVANE_OIDC_ISSUER: cloud.signIn,
    DESKTOP_OIDC_CLIENT_ID: cloud.clientId,
    DESKTOP_TESSEL_API_URL: platform,
    DESKTOP_CONSOLE_URL: platform,
    DESKTOP_GITHUB_API_BASE: cloud.github.api,
    DESKTOP_GITHUB_RAW_BASE: cloud.github.raw,
    DESKTOP_UPDATE_FEED_BASE: cloud.updateFeed,
    ...callers,
    DESKTOP_TEST_BUILD: "1",
    [PROGRAMS_VARIABLE]: undefined,
  };
}

async function addEngine(resources: string) {
  const outdir = join(resources, ENGINE_FOLDER);
  await build({
    ...PROGRAM,
    splitting: false,
    entryPoints: {
      cli: join(ENGINE, "cli.ts"),
      "grep-worker": join(ENGINE, "tools/grep-worker.ts"),
    },
    external: NATIVE_PACKAGES,
    outdir,
  });
  // The bundle still imports these packages by name, since they were marked external, so they have
  // to be shipped along with it.
  shipPackages(NATIVE_PACKAGES, ENGINE, outdir);
  const script = `#!/usr/bin/env node\nimport("./${ENGINE_FOLDER}/cli.mjs");\n`;
  await writeFile(join(resources, programName("opencode")), script, { mode: 0o755 });
}

/** A start that was killed has left its build behind. */
async function removeLeftovers(builds: string) {
  await mkdir(builds, { recursive: true });
  for (const name of await readdir(builds)) {
    // `4711-aB3xYz` gives 4711, and that folder goes only if process 4711 has ended. A name
    // without such a prefix gives NaN, which is falsy, so the entry stays.
    const pid = Number(/^(\d+)-/.exec(name)?.[1]);
    if (pid && !isRunning(pid)) await rm(join(builds, name), { recursive: true, force: true });
  }
}
