/*
 * Runs four jobs around skills and gives one row for each: copying an organisation skill,
 * importing a zip, installing a plugin, and installing skills with very long front matter. The
 * first three are timed beside a yardstick and give a ratio, with a new folder for either side of
 * a round; the fourth gives the longest standstill. All of them share one temporary root, which an
 * environment variable names for as long as they run. They run one after another, so that none
 * slows another. The variable is put back and the root removed even when a measurement throws.
 */
import { execFile } from "node:child_process";
import { cp, mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { importSkill } from "../../apps/desktop/shell/skills/import-skill.ts";
import { createSkillsFolder } from "../../apps/desktop/shell/skills/skills-folder.ts";
import { installCloudPlugin } from "../../apps/server/src/agent/cloud-plugins/install.ts";
import { objectOf, resolvedOf } from "../../apps/server/src/agent/cloud-plugins/testing/plugins.ts";
import { createOrgSkillCopies } from "../../apps/server/src/agent/skills/org-copies/store.ts";
import { skillOnRail } from "../../apps/server/src/agent/skills/testing/skill-rail.ts";
import type { ServerConfig } from "../../apps/server/src/core/config/server-config.ts";
import { closeRuntimeDatabasesUnder } from "../../apps/server/src/core/state/runtime-database.ts";
import type { Line } from "./lines.ts";
import { compare, standstillDuring, timed } from "./measuring.ts";

const ROUNDS = 3;

/** A skill of that many files, twenty in a folder. */
const filesOf = (count: number): [path: string, text: string][] =>
  Array.from({ length: count }, (_, at) =>
    at === 0
      ? ["SKILL.md", "---\nname: big\ndescription: Big\n---\n"]
      : [`part-${Math.floor(at / 20)}/${at}.txt`, `Line ${at}\n`.repeat(200)],
  );

export async function measureSkills(): Promise<Line[]> {
  const root = await mkdtemp(join(tmpdir(), "bench-skills-"));
  const before = process.env.OMBRELAY_MACHINE_ROOT;
  process.env.OMBRELAY_MACHINE_ROOT = root;
  try {
    return [
      await measureCopy(root),
      await measureImport(root),
      await measureInstall(root),
      await measureLongFrontMatter(root),
    ];
  } finally {
    // Assigning undefined to a key of process.env would store the text "undefined", so a variable
    // that was not set before has to be deleted.
    if (before === undefined) delete process.env.OMBRELAY_MACHINE_ROOT;
    else process.env.OMBRELAY_MACHINE_ROOT = before;
    // The databases come first: on some systems a file that is still open can't be removed.
    closeRuntimeDatabasesUnder(root);
    await removeRetrying(root);
  }
}

type Work = (folder: string) => Promise<unknown>;

/** Compares two works, each run in a new folder. */
async function ratioOf(root: string, ours: Work, theirs: Work) {
  const side = (work: Work) => async () => {
    // The folder is made before the clock starts, so its making isn't part of either side's time.
    const folder = await mkdtemp(join(root, "round-"));
    return timed(() => work(folder));
  };
  const measured = await compare(ROUNDS, side(ours), side(theirs));
  // Shows the two times behind the ratio in whole milliseconds, such as "1200 / 1000 ms" for 1.2.
  const from = `${measured.ours.toFixed(0)} / ${measured.theirs.toFixed(0)} ms`;
  return { value: measured.ratio, from };
}

/**
 * Turns a failure that is reported in the result into an exception. Otherwise a run that gave up
 * early would count as a fast one.
 */
function mustSucceed(outcome: { ok: boolean }) {
  if (!outcome.ok) throw new Error(JSON.stringify(outcome));
}

async function measureCopy(root: string): Promise<Line> {
  // Reading a file takes 20 ms here. One at a time, 200 files would need 4 seconds; four at once
  // need 200 / 4 * 20 = 1000 ms, which is the wait on the other side. The aim of 1.3 therefore
  // leaves about 300 ms for everything else.
  const skill = skillOnRail(Object.fromEntries(filesOf(200)), () => wait(20, undefined));
  const copy = (folder: string) =>
    createOrgSkillCopies({ root: folder, runningSessions: async () => new Set() })
      .ensureOrgSkillCopy(skill, "chat")
      .then(mustSucceed);
  return {
    what: "time to copy an organisation skill of 200 files, 20 ms each",
    against: "the second that four at once need",
    aim: { atMost: 1.3 },
    ...(await ratioOf(root, copy, () => wait(1000))),
  };
}

async function measureImport(root: string): Promise<Line> {
  const sourceDir = join(root, "big.zip");
  // Written once and outside the timing, so both sides read the same zip in every round.
  await writeFile(
    sourceDir,
    makeZip(filesOf(2000).map(([name, data]) => ({ name, data, method: 8 }))),
  );
  const ours = (at: string) =>
    importSkill({
      sourceDir,
      folder: createSkillsFolder(join(at, "skills")),
      overwrite: false,
    }).then(mustSucceed);
  const theirs = async (at: string) => {
    // Needs an "unzip" program on the path. If it exits with an error the promise rejects, which
    // ends the measurement.
    await promisify(execFile)("unzip", ["-q", sourceDir, "-d", join(at, "unpacked")]);
    await cp(join(at, "unpacked"), join(at, "copy"), { recursive: true });
  };
  return {
    what: "time to import a zip of 2,000 files",
    against: "unzip and fs.cp",
    aim: { atMost: 1.3 },
    ...(await ratioOf(root, ours, theirs)),
  };
}

async function measureInstall(root: string): Promise<Line> {
  // SKILL.md and 199 text files, in the folders part-0 to part-9.
  const files = filesOf(200);
  const objects = files.map(([path, text]) => objectOf("skill", `skills/big/${path}`, text));
  const config = { configPath: join(root, "server.json") } as ServerConfig;
  // The path of the round's new folder serves as the plugin's id, so no round installs an id that
  // an earlier one has used.
  const ours = (id: string) => installCloudPlugin(config, resolvedOf(objects, { id }));
  const theirs = async (at: string) => {
    for (const [path, text] of files) {
      // Up to twenty files share a folder, so it often exists already; with "recursive" that is no
      // error.
      await mkdir(dirname(join(at, path)), { recursive: true });
      await writeFile(join(at, path), text);
    }
  };
  return {
    what: "time to install a plugin of 200 files",
    against: "writing them plainly",
    aim: { atMost: 2 },
    ...(await ratioOf(root, ours, theirs)),
  };
}

/** Colleagues' shares are installed without being asked for, whatever they hold. */
async function measureLongFrontMatter(root: string): Promise<Line> {
  // Keys without values, one to a line. The 25 skills have 150,000 of them together, and the aim
  // limits the longest single standstill, not the time of the whole installation.
  const keys = Array.from({ length: 6000 }, (_, at) => `key${at}:`).join("\n");
  const objects = Array.from({ length: 25 }, (_, at) =>
    objectOf("skill", `skills/${at}/SKILL.md`, `---\n${keys}\n---\nDo it.\n`),
  );
  const config = { configPath: join(root, "server.json") } as ServerConfig;
  return {
    what: "longest standstill while 25 skills with 6,000 keys are installed",
    against: "",
    value: await standstillDuring(() => installCloudPlugin(config, resolvedOf(objects))),
    unit: "ms",
    aim: { atMost: 300 },
  };
}
