// The member's own environment variables. An app started from a menu has none of what a shell's
// profile sets, so the keys for the member's tools are saved here, on this computer alone.

import { createJobQueue } from "../async/job-queue.ts";
import { readNamed } from "../files/look-up.ts";
import { replaceFileWhole } from "../files/private-files.ts";
import { serverRoots } from "../layout/folder-layout.ts";
import { errorCodeOf } from "../values/errors.ts";
import { jsonText } from "../values/json-text.ts";
import { isRecord } from "../values/plain-object.ts";
import { isReservedEnvKey } from "./reserved-variables.ts";

export type SavedVariable = {
  key: string;
  value: string;
  /** When it was last set, in milliseconds since the epoch. */
  updatedAt: number;
};

export const ENV_KEY_PATTERN = /^[A-Za-z_][A-Za-z0-9_]*$/;

export const isValidEnvKey = (name: string): boolean => ENV_KEY_PATTERN.test(name);

export class EnvStoreReadError extends Error {
  readonly code = "invalid_env_store";
}

export class InvalidEnvKeyError extends Error {
  readonly code: "invalid_env_key" | "reserved_env_key";

  constructor(key: string) {
    const isValid = isValidEnvKey(key);
    super(
      isValid
        ? `Environment variable name is used by the app itself: ${key}`
        : `Invalid environment variable name: ${key}`,
    );
    this.code = isValid ? "reserved_env_key" : "invalid_env_key";
  }
}

export class UnusableEnvValueError extends Error {
  readonly code = "unusable_env_value";

  constructor(key: string) {
    super(
      `The system can't pass the value of ${key} on to the agent: it holds a null character, or is too long, by itself or together with the others. Keep a long one in a file, and save the file's path here.`,
    );
  }
}

export type EnvService = ReturnType<typeof createEnvService>;

export function createEnvService(path = defaultPath()) {
  const changes = createJobQueue();
  // Read anew each time: the desktop adds what a move brings.
  const load = () => readCleaned(path);

  return {
    list: load,

    /** Sets all of them or, when a name is refused, none. */
    upsertMany(entries: readonly { key: string; value: string }[]): Promise<void> {
      return changes.run(async () => {
        const variables = new Map((await load()).map((variable) => [variable.key, variable]));
        const updatedAt = Date.now();
        for (const { key, value } of entries) {
          if (!isUsable(key)) throw new InvalidEnvKeyError(key);
          variables.delete(key); // so that the new ones come last, and are the ones that don't fit
          variables.set(key, { key, value, updatedAt });
        }
        const { left } = passedOn([...variables.values()]);
        const refused = left.find((variable) => entries.some(({ key }) => key === variable.key));
        if (refused) throw new UnusableEnvValueError(refused.key);
        const sorted = [...variables.values()].sort((a, b) => a.key.localeCompare(b.key, "en"));
        await write(path, sorted);
      });
    },

    /** Returns whether the variable existed. */
    delete(key: string): Promise<boolean> {
      return changes.run(async () => {
        const variables = await load();
        const left = variables.filter((variable) => variable.key !== key);
        if (left.length === variables.length) return false;
        await write(path, left);
        return true;
      });
    },
  };
}

/** The saved variables for an engine's environment; none when the file can't be read. */
export async function readForInjection(path = defaultPath()): Promise<Record<string, string>> {
  const { variables } = await read(path).catch((error: unknown) => {
    console.warn(`[saved-variables] the engine gets none of the variables in ${path}:`, error);
    return { variables: [] };
  });
  const { fit, left } = passedOn(variables);
  for (const { key } of left) {
    console.warn(`[saved-variables] the engine doesn't get ${key}: the system can't pass it on`);
  }
  return Object.fromEntries(fit.map(({ key, value }) => [key, value]));
}

/** Linux takes 128 KiB for one variable, and Windows 32,767 characters. */
const LONGEST = process.platform === "win32" ? 32_000 : 125_000;
/** All together. The rest of the environment needs room too, and macOS takes 1 MiB in all. */
const MOST = 500_000;

/** The variables with which a program can be started, and those that would make every start fail. */
function passedOn(variables: readonly SavedVariable[]) {
  const [fit, left]: SavedVariable[][] = [[], []];
  let taken = 0;
  for (const variable of variables) {
    const size = Buffer.byteLength(`${variable.key}=${variable.value}`) + 1;
    const isUsable = size <= LONGEST && taken + size <= MOST && !variable.value.includes("\0");
    if (isUsable) taken += size;
    (isUsable ? fit : left)!.push(variable);
  }
  return { fit: fit!, left: left! };
}

const defaultPath = () => serverRoots().server.envFile;
const isUsable = (key: string) => isValidEnvKey(key) && !isReservedEnvKey(key);

async function readCleaned(path: string): Promise<SavedVariable[]> {
  const { variables, hasOthers } = await read(path);
  // An earlier version saved reserved names. They are ignored even if this clean-up fails.
  if (hasOthers) await write(path, variables).catch(() => {});
  return variables;
}

const write = (path: string, variables: SavedVariable[]) => {
  const document = { schemaVersion: 1, updatedAt: Date.now(), variables };
  return replaceFileWhole(path, jsonText(document));
};

async function read(path: string): Promise<{ variables: SavedVariable[]; hasOthers: boolean }> {
  let document: unknown;
  try {
    document = JSON.parse((await readNamed(path)).toString());
  } catch (error) {
    if (errorCodeOf(error) === "ENOENT") return { variables: [], hasOthers: false };
    // A syntax error is not attached as the cause, since its message quotes the file.
    if (error instanceof SyntaxError) {
      throw new EnvStoreReadError("Environment variable store is invalid JSON");
    }
    const message = "Environment variable store could not be read";
    throw new EnvStoreReadError(message, { cause: error });
  }
  const stored = isRecord(document) ? document.variables : undefined;
  if (!Array.isArray(stored)) {
    throw new EnvStoreReadError("Environment variable store has an invalid format");
  }
  const variables = stored.flatMap(variableOf);
  return { variables, hasOthers: variables.length < stored.length };
}

function variableOf(stored: unknown): SavedVariable[] {
  const { key, value, updatedAt } = isRecord(stored) ? stored : {};
  if (typeof key !== "string" || !isUsable(key)) return [];
  return [
    {
      key,
      value: typeof value === "string" ? value : "",
      updatedAt: typeof updatedAt === "number" ? updatedAt : Date.now(),
    },
  ];
}
