// The one step that writes to the old places. It removes only what the app can show it wrote there,
// and what would go on affecting other programs. Whatever fails its test is kept, and reported.
import { readFile, rmdir, unlink } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { textsIn } from "@ombrelay/foundation/values/texts";
import { BUNDLED_SKILL_STAMP } from "@ombrelay/skills/names";
import { OMBRELAY_CLOUD_MCP_NAME } from "@ombrelay/types/mcp-tool-names";
import { isRegularFile, namesIn } from "../staging.ts";
import { DONE, type MoveStepContext, type MoveStepResult } from "../step.ts";
import { cleanCloudConnection } from "./cleanup-connection.ts";
import { cleanPluginFiles, cleanStubs } from "./cleanup-projects.ts";
import { workspacesIn } from "./projects.ts";

/**
 * Cleans the old places in turn: seeded skills, the cloud connection, then stubs and plugin files
 * in the project folders. The projects come from the server's configuration, without remote
 * workspaces and relative paths. Each part is awaited before the next, and one that throws is
 * reported and added to a shared list of failures without stopping the rest. The step is done only
 * if that list stays empty; otherwise its note names the parts that failed.
 */
export async function cleanOldPlaces(context: MoveStepContext): Promise<MoveStepResult> {
  const entries = await workspacesIn(context.roots.server.configFile);
  const local = entries.filter(({ workspaceType }) => workspaceType !== "remote");
  const projects = textsIn(local.map(({ path }) => path)).filter((path) => isAbsolute(path));

  const failed: string[] = [];
  const failureOf = (item: string) => (error: unknown) => {
    failed.push(item);
    context.skipped(item, `could not be cleaned: ${messageOf(error)}`);
  };
  await cleanSkills(context).catch(failureOf("skills"));
  await cleanCloudConnection(context).catch(failureOf(OMBRELAY_CLOUD_MCP_NAME));
  for (const project of projects) await cleanStubs(context, project).catch(failureOf(project));
  await cleanPluginFiles(context, projects).catch(failureOf("plugin files"));
  if (failed.length === 0) return DONE;
  return { status: "partly done", note: `not cleaned: ${failed.join(", ")}` };
}

/** The skills that earlier versions put among the member's own. A stamp holds each one's digest. */
async function cleanSkills({ roots, removed, skipped }: MoveStepContext) {
  const { skills } = roots.old.member;
  for (const name of (await namesIn(skills)).sort((a, b) => a.localeCompare(b))) {
    const folder = join(skills, name);
    const [skillFile, stampFile] = [join(folder, "SKILL.md"), join(folder, BUNDLED_SKILL_STAMP)];
    // Without a stamp nothing marks the folder as seeded, so it is passed over without a report.
    if (!(await entryAt(folder))?.isDirectory() || !(await isRegularFile(stampFile))) continue;
    if (!(await isRegularFile(skillFile))) {
      skipped(folder, "has Plenvo's stamp but no SKILL.md, kept");
      continue;
    }
    // The digest covers only the text of SKILL.md, and the stamp is trimmed, so a newline at the
    // stamp's end doesn't count as an edit.
    const digest = digestOf(await readFile(skillFile, "utf8"));
    if (digest !== (await readFile(stampFile, "utf8")).trim()) {
      skipped(folder, "a skill Plenvo seeded that has been edited since, kept");
      continue;
    }
    // SKILL.md goes before its stamp. If the second removal fails, the stamp still marks the
    // folder, whereas the reverse order could leave a skill that looks like the member's own.
    for (const file of [skillFile, stampFile]) await unlink(file).then(() => removed(file));
    if ((await namesIn(folder)).length === 0) await rmdir(folder).then(() => removed(folder));
    else skipped(folder, "other files in a skill Plenvo seeded, the folder is kept");
  }
}
