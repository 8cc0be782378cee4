// The rail's answer to a skill holds only its instructions. This adds where the skill's other files
// are on this computer, after the local server has put them there.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { EXECUTE_CAPABILITY_PERMISSION } from "@ombrelay/types/capabilities";
import type { EnginePlugin } from "./engine-hooks.ts";
import { callLocalServer } from "./loopback-call.ts";

const DIGEST_KEY = "brivane/skill-digest";
/** The server gives up on a copy after a minute. */
const LIMIT_MS = 75_000;

export const orgSkills: EnginePlugin = async () => ({
  async "tool.execute.answer"({ tool, sessionID, args }, output) {
    if (tool !== EXECUTE_CAPABILITY_PERMISSION) return;
    const capability = textOf(fieldsOf(args).name) ?? "";
    const digest = textOf(fieldsOf(output.metadata?.railMeta)[DIGEST_KEY]);
    // A colleague's share names no digest: its files were installed with it.
    const hasFiles =
      capability.startsWith("plugin:") || (capability.startsWith("skill:") && digest);
    if (hasFiles) output.text += `\n\n${await whereItsFilesAre({ capability, digest, sessionID })}`;
  },
});

async function whereItsFilesAre(body: object): Promise<string> {
  try {
    const signal = AbortSignal.timeout(LIMIT_MS);
    const { folder } = await callLocalServer("/app/org-skills/copy", { body, signal });
    return `This skill's files are in ${folder}. Paths in its instructions are relative to that folder. Read and run them there, and write your results elsewhere.`;
  } catch (error) {
    return `${messageOf(error)} If the instructions need one of the skill's files, tell the member.`;
  }
}
