import { readIfPresent } from "@ombrelay/foundation/files/look-up";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { sortedJson } from "@ombrelay/foundation/values/sorted-json";
import type { WorkspaceChange } from "../../core/changes/write-steps.ts";
import { ApiError } from "../../core/http/errors.ts";

/** What is, or will be, at the target of a change. */
export type TargetState =
  { type: "missing" } | { type: "text"; content: string } | { type: "json"; value: unknown };

/** One thing that an import changes, or finds already up to date. */
export type PlannedChange = {
  kind: "opencode" | "ombrelay" | "skill" | "command" | "file";
  label: string;
  absolutePath: string;
  /** How the document names the file. Any other is shown relative to the project's folder. */
  path?: string;
  before: TargetState;
  after: TargetState;
  replaces?: boolean;
  /** What the running engine must reload to see it. */
  reload?: WorkspaceChange["reload"][number];
  make(): Promise<unknown>;
};

export const MISSING: TargetState = { type: "missing" };

export const textState = (content: string): TargetState => ({ type: "text", content });

/** Throws 400 where no file can be: in the place of a folder, or below another file. */
export async function stateOfFile(path: string): Promise<TargetState> {
  const content = await readIfPresent(path).catch((cause) => {
    if (!["EISDIR", "ENOTDIR"].includes(errorCodeOf(cause) ?? "")) throw cause;
    const message = `Another file or folder is in the way of ${path}`;
    throw new ApiError(400, "destination_taken", message, undefined, { cause });
  });
  return content === undefined ? MISSING : textState(content);
}

export const stateDigest = (state: TargetState): string => digestOf(sortedJson(state));
