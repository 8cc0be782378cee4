// Operations of optional extensions. A client learns of them here and needs to know none beforehand.
import { isPlainObject } from "@ombrelay/foundation/plain-object";
import { readStringField } from "../changes/write-steps.ts";
import { ensurePlainObject } from "../http/bodies.ts";
import { ApiError, invalidPayload } from "../http/errors.ts";
import type { ServerConfig } from "../start/server-config.ts";
import { OPENAI_IMAGE_GENERATION_EXTENSION_ACTIONS } from "./image-generation.ts";
import type { SavedVariables } from "./openai.ts";

/** What a client is told of an action. */
type ActionDescriptor = {
  extensionId: string;
  action: string;
  title: string;
  description: string;
  /** A JSON Schema of `args`. The action checks what it reads of them itself. */
  inputSchema: object;
};

export type ActionCall = {
  config: ServerConfig;
  env: SavedVariables;
  args: Record<string, unknown>;
  /** Where the caller works: its `directory` and `worktree`. */
  context: Record<string, unknown>;
};

export type ExtensionAction = ActionDescriptor & {
  call(given: ActionCall): Promise<{ result: object; path?: string }>;
};

const OMBRELAY_EXPERIMENTAL_EXTENSION_ACTIONS: readonly ExtensionAction[] = [
  ...OPENAI_IMAGE_GENERATION_EXTENSION_ACTIONS,
];

/** The actions of an extension, or of all when none is named. */
export function listExperimentalExtensionActions(extensionId: string): ActionDescriptor[] {
  const wanted = extensionId.trim();
  return OMBRELAY_EXPERIMENTAL_EXTENSION_ACTIONS.filter(
    (known) => !wanted || known.extensionId === wanted,
  ).map(({ call, ...descriptor }) => descriptor);
}

export async function callExperimentalExtensionAction(
  config: ServerConfig,
  env: SavedVariables,
  input: unknown,
) {
  if (!isPlainObject(input)) throw invalidPayload("Expected extension action call payload");
  const extensionId = readStringField(input, "extensionId");
  const action = readStringField(input, "action");
  if (!extensionId || !action) throw invalidPayload("extensionId and action are required");

  const found = OMBRELAY_EXPERIMENTAL_EXTENSION_ACTIONS.find(
    (known) => known.extensionId === extensionId && known.action === action,
  );
  if (!found) {
    const message = "Ombrelay extension action not found";
    throw new ApiError(404, "extension_action_not_found", message);
  }
  const args = ensurePlainObject(input["args"]);
  const context = ensurePlainObject(input["context"]);
  const answer = await found.call({ config, env, args, context });
  return { ok: true, extensionId, action, ...answer, context };
}
