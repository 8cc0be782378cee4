// A file put into a page's file field leaves the computer. So the agent may attach only what its
// `read` tool may read without asking anyone.
import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import { withHome } from "@ombrelay/foundation/files/paths";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { homeFolder } from "@ombrelay/foundation/process/home-folder";
import { FOLDER_BOUNDARY_REFUSAL_TAG } from "@ombrelay/types/refusal-tags";
import * as z from "zod";
import { realPathOf } from "../../core/added-folders/real-place.ts";
import { ruleAction } from "../../core/engine-client/permission-rules.ts";
import { ownPlacesChecker } from "../folder-guards/own-places.ts";
import { createPlenvoFoldersGuard } from "../folder-guards/plenvo-folders-guard.ts";
import { readToolCall } from "../folder-guards/tool-calls.ts";

const permissionRules = z.array(
  z.object({ permission: z.string(), pattern: z.string(), action: z.string() }),
);

type Asked = {
  files: readonly string[];
  /** The folder that the chat works in. */
  directory: string;
  /** The agent's permission rules as the engine lists them. Any other value refuses every file. */
  rules: unknown;
  env?: Environment;
};

/** Returns the files' real paths. Throws a sentence for the agent when any file is refused. */
export function attachableFiles({ files, directory, rules, env = process.env }: Asked) {
  const isOwnPlace = ownPlacesChecker(directory, env);
  const guard = createPlenvoFoldersGuard(directory, env);
  const shell = { home: env["OMBRELAY_MEMBER_HOME"] ?? homeFolder(), env };
  const known = permissionRules.safeParse(rules).data;

  async function check(asked: string): Promise<string> {
    const file = withHome(asked, shell.home);
    const path = await realPathOf(directory, file);
    if (!(await isOwnPlace(path))) {
      throw new Error(
        `${FOLDER_BOUNDARY_REFUSAL_TAG} ${path} is outside this chat's folders, so nothing was attached. Attach only a file in this chat's folders or its scratch directory; otherwise tell the member you could not attach ${path}.`,
      );
    }
    const args = { filePath: path };
    await guard?.(await readToolCall({ tool: "read", args }, directory, shell));
    if (!known) {
      throw new Error(
        "Brivane Plenvo could not read the agent's permissions, so nothing was attached.",
      );
    }
    // The engine asks under the path as it was given, and then reads through a link.
    const names = [resolve(directory, file), path];
    if (names.some((name) => ruleAction(known, "read", name) !== "allow")) {
      throw new Error(
        `The read tool asks the member before it reads ${path}, so nothing was attached. Do not attach it with another tool or a command. Carry on with the rest of the task, and when you answer, say ${path} was not attached.`,
      );
    }
    const found = await stat(path).catch(() => undefined);
    if (!found?.isFile()) throw new Error(`${path} is not a file, so nothing was attached.`);
    return path;
  }
  return Promise.all(files.map(check));
}
