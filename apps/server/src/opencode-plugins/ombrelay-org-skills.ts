// The agent gets only a skill's instructions. This adds where the skill's other files are on this
// computer. Those of an organisation's skill are put there by the local server first.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { EXECUTE_CAPABILITY_PERMISSION } from "@ombrelay/types/capabilities";
import type { EnginePlugin } from "./engine-hooks.ts";
import { loadedSkillFolder } from "./loaded-skill-folder.ts";
import { callLocalServer } from "./loopback-call.ts";

const DIGEST_KEY = "brivane/skill-digest";
/** The server gives up on a copy after a minute. */
const LIMIT_MS = 75_000;

export const orgSkills: EnginePlugin = async ({ client }) => ({
  async "tool.execute.answer"({ tool, sessionID, args }, output) {
    if (tool === "skill") {
      const folder = await loadedSkillFolder(client, Object.values(fieldsOf(args)));
      // First, since the engine cuts off the end of a long answer.
      if (folder) output.text = `${filesAreIn(folder)} ${CHANGES_ARE_LOST}\n\n${output.text}`;
    }
    if (tool !== EXECUTE_CAPABILITY_PERMISSION) return;
    const capability = textOf(fieldsOf(args).name) ?? "";
    const digest = textOf(fieldsOf(output.metadata?.railMeta)[DIGEST_KEY]);
    // A colleague's share names no digest: its files were installed with it.
    const hasFiles =
      capability.startsWith("plugin:") || (capability.startsWith("skill:") && digest);
    if (hasFiles) output.text += `\n\n${await whereItsFilesAre({ capability, digest, sessionID })}`;
  },
});

const filesAreIn = (folder: string) =>
  `This skill's files are in ${folder}. Paths in its instructions are relative to that folder. Read and run them there, and write your results elsewhere.`;

/** The engine's folder is built anew from the member's skills. */
const CHANGES_ARE_LOST = "To change the skill itself, use `create_skill`: a change there is lost.";

/** A copy keeps the file mode, so a form that the agent copies for the member couldn't be filled in. */
const ARE_READ_ONLY =
  "These files are read-only, and a copy of one is, too: make it writable before you change it or leave it to the member.";

type Asked = { capability: string; digest: string | undefined; sessionID: string };

async function whereItsFilesAre(body: Asked): Promise<string> {
  try {
    const signal = AbortSignal.timeout(LIMIT_MS);
    const { folder } = await callLocalServer("/app/org-skills/copy", { body, signal });
    const where = filesAreIn(String(folder));
    return body.digest ? `${where} ${ARE_READ_ONLY}` : where;
  } catch (error) {
    return `${messageOf(error)} If the instructions need one of the skill's files, tell the member.`;
  }
}
