// Every failure of an artifact tool is a sentence for the model, and then a line with a code from which
// the window words it for the member.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import {
  type ArtifactFailureCode,
  ENGINE_REFUSAL_PREFIXES,
  failureCodeLine,
  isArtifactFailureCode,
} from "@ombrelay/types/artifact-failures";
import type { PluginTool, ToolContext } from "../engine-hooks.ts";

/** A failure that the tool finds itself. It has the fields of a refusal from the server. */
export const toolFailure = (code: ArtifactFailureCode, message: string, details?: object) =>
  Object.assign(new Error(message), { code, details });

/** Adds the code line to whatever the tool throws. `catchAll` is for a failure without a known code. */
export const withFailureCodes =
  (catchAll: ArtifactFailureCode, execute: PluginTool["execute"]): PluginTool["execute"] =>
  (args, call) =>
    execute(args, call).catch((error: unknown) => {
      const refusal = engineRefusalOf(error);
      if (refusal) {
        // The engine ends the turn only for the very error that it threw.
        (error as Error).message += `\n${failureCodeLine(refusal)}`;
        throw error;
      }
      const { code, details } = fieldsOf(error);
      const line = failureCodeLine(
        isArtifactFailureCode(code) ? code : catchAll,
        fieldsOf(details),
      );
      throw new Error(`${messageOf(error)}\n${line}`, { cause: error });
    });

function engineRefusalOf(error: unknown): ArtifactFailureCode | undefined {
  if (!(error instanceof Error)) return undefined;
  if (error.message.startsWith(ENGINE_REFUSAL_PREFIXES.rejected)) return "permission_rejected";
  return error.message.startsWith(ENGINE_REFUSAL_PREFIXES.forbiddenByRule)
    ? "permission_denied"
    : undefined;
}

/** Asks under the engine's rules. There is no "always", since the window records each approval. */
export async function askPermission(
  call: ToolContext,
  permission: string,
  pattern: string,
  metadata: object,
) {
  try {
    await call.ask({ permission, patterns: [pattern], always: [], metadata });
  } catch (error) {
    if (engineRefusalOf(error) || call.abort.aborted) throw error;
    throw toolFailure(
      "cannot_ask",
      `The member could not be asked, so nothing was done: ${messageOf(error)}`,
    );
  }
}
