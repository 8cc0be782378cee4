// The member's saved environment variables. They belong to the member and this computer, not to a
// workspace, so no approval is needed. The window decides when to restart the engine to apply them.

import {
  type EnvService,
  EnvStoreReadError,
  InvalidEnvKeyError,
  isValidEnvKey,
  type SavedVariable,
  UnusableEnvValueError,
} from "@ombrelay/foundation/process/saved-variables";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { plainWrite, readStringField } from "../core/changes/write-steps.ts";
import { parseOptionalBoolean, readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { env: EnvService };

export function createSavedVariableRoutes({ env }: Needs): RouteHandlers {
  /** Runtimes that still need a restart to get the changes. */
  const pending = new Set<string>();
  // The marks live in this process's memory, so after a restart of the server each runtime reads
  // as having nothing pending until the window says so again.
  const statusOf = (runtimeKey: string) =>
    jsonResponse({ runtimeKey, pendingChanges: pending.has(runtimeKey) });
  const variables = () => orRefusal(env.list());

  return {
    "GET /env": async ({ url }) => {
      const asked = parseOptionalBoolean(url.searchParams.get("includeValues"), "includeValues");
      // Values are included unless the request declines them.
      const withValue = asked ?? true;
      return jsonResponse({
        items: (await variables()).map((variable) => listed(variable, withValue)),
      });
    },

    "GET /env/keys": async () => jsonResponse({ keys: (await variables()).map(({ key }) => key) }),

    "GET /env/status": ({ url }) =>
      statusOf(url.searchParams.get("runtimeKey")?.trim() || "default"),

    // Nothing is stored, so a read-only server takes it too.
    "PUT /env/status": async ({ request }) => {
      const body = await readJsonObjectBody(request);
      const runtimeKey = readStringField(body, "runtimeKey") || "default";
      // Only the boolean true sets the mark. Anything else clears it, a missing field included.
      if (body["pendingChanges"] === true) pending.add(runtimeKey);
      else pending.delete(runtimeKey);
      return statusOf(runtimeKey);
    },

    "GET /env/:key": async (context) => {
      // The name is checked before the store is read, so a malformed one gets 400 and only a
      // well-formed, unknown one gets 404.
      const key = keyIn(context);
      const found = (await variables()).find((variable) => variable.key === key);
      if (!found) throw notFound();
      return jsonResponse({ item: listed(found, true) });
    },

    "PUT /env": plainWrite(async ({ readBody }) => {
      const body = await readBody();
      // A body without an entries array is itself the one entry, so { key: "A", value: "1" } needs
      // no wrapping. All entries are checked before the store is touched, so a bad one keeps the
      // good ones out too.
      const entries = (Array.isArray(body["entries"]) ? body["entries"] : [body]).map(entryOf);
      // Only an empty entries array gets here, since the single form gives exactly one entry.
      if (entries.length === 0) throw new ApiError(400, "no_entries", "No entries provided");
      // The whole list goes to the store in one call. The count below is of entries sent, so a
      // name given twice counts twice.
      await orRefusal(env.upsertMany(entries));
      return { ok: true, count: entries.length };
    }),

    "DELETE /env/:key": plainWrite(async (context) => {
      // The store's false means that there was nothing to delete.
      if (!(await orRefusal(env.delete(keyIn(context))))) throw notFound();
      return { ok: true };
    }),
  };
}

/**
 * An empty value shows as hasValue false even when values are left out. Spreading false adds no
 * field, so value is then absent, not undefined.
 */
const listed = ({ key, updatedAt, value }: SavedVariable, withValue: boolean) => ({
  key,
  updatedAt,
  hasValue: value !== "",
  ...(withValue && { value }),
});

const notFound = () => new ApiError(404, "env_not_found", "Environment variable not found");

/**
 * This judges only the form of a name. Names that the app keeps for itself are refused later, by
 * the store.
 */
function validKey(key: string): string {
  if (isValidEnvKey(key)) return key;
  throw new ApiError(400, "invalid_env_key", "Invalid environment variable name");
}

const keyIn = ({ params }: Pick<RouteContext, "params">) => validKey(params["key"] ?? "");

/** The value isn't trimmed: a secret may contain spaces. */
function entryOf(given: unknown): { key: string; value: string } {
  if (!isRecord(given)) {
    throw new ApiError(400, "invalid_entry", "Each entry must be an object");
  }
  const { value } = given;
  // The name comes back trimmed. A value that isn't text is saved as an empty string, not refused.
  return {
    key: validKey(readStringField(given, "key")),
    value: typeof value === "string" ? value : "",
  };
}

/** Turns the store's errors into responses that say what to do. */
async function orRefusal<Value>(work: Promise<Value>): Promise<Value> {
  try {
    // The await is needed for the catch to see a rejection; returning the bare promise would let
    // the store's errors through untranslated.
    return await work;
  } catch (error) {
    if (error instanceof EnvStoreReadError) {
      const message =
        "Environment variable store is invalid. Fix or remove the local env file before editing.";
      throw new ApiError(409, error.code, message, undefined, { cause: error });
    }
    if (error instanceof UnusableEnvValueError) throw new ApiError(400, error.code, error.message);
    // An invalid name doesn't get this far.
    if (error instanceof InvalidEnvKeyError) {
      // Names were checked for form before the store was called, so what it still refuses is a
      // reserved one, and the message can say so.
      const message = "This name is used by the app itself, so it can't be set here";
      throw new ApiError(400, error.code, message, undefined, { cause: error });
    }
    // Errors of other kinds pass unchanged, so they aren't mistaken for something the member can
    // mend.
    throw error;
  }
}
