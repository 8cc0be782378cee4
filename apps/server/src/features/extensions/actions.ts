// Operations of optional extensions. A client learns of them here and needs to know none beforehand.

import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { readStringField } from "../../core/changes/write-steps.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ApiError, invalidPayload } from "../../core/http/errors.ts";
import type { ActionDescriptor, ExtensionAction } from "./action.ts";
import { OPENAI_IMAGE_GENERATION_EXTENSION_ACTIONS } from "./image-generation.ts";
import type { SavedVariables } from "./openai.ts";

/**
 * Both the listing and the call read this one list. Its order is the order in which clients see
 * the actions, and an action is identified by its extension id and name together.
 */
const OMBRELAY_EXPERIMENTAL_EXTENSION_ACTIONS: readonly ExtensionAction[] = [
  ...OPENAI_IMAGE_GENERATION_EXTENSION_ACTIONS,
];

/** The actions of an extension, or of all when none is named. */
export function listExperimentalExtensionActions(extensionId: string): ActionDescriptor[] {
  // An id made only of blanks counts as none.
  const wanted = extensionId.trim();
  return OMBRELAY_EXPERIMENTAL_EXTENSION_ACTIONS.filter(
    (known) => !wanted || known.extensionId === wanted,
  ).map(({ call, ...descriptor }) => descriptor);
}

/**
 * A malformed payload gives 400 and an unknown pair of ids 404, both before the action runs. What
 * the action itself throws passes through unchanged.
 */
export async function callExperimentalExtensionAction(
  config: ServerConfig,
  env: SavedVariables,
  input: unknown,
) {
  if (!isRecord(input)) throw invalidPayload("Expected extension action call payload");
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
  // Anything but an object becomes an empty one, so an action can read its fields without checking
  // for that first.
  const args = fieldsOf(input["args"]);
  const context = fieldsOf(input["context"]);
  const answer = await found.call({ config, env, args, context });
  // The action's `result` and optional `path` land beside `ok`. The caller's context is set last,
  // so no field of the answer can replace it.
  return { ok: true, extensionId, action, ...answer, context };
}
