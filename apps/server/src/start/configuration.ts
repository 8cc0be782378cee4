// The settings of one server run: from the start options, else the environment, else `server.json`,
// else the defaults.

import { dirname, resolve } from "node:path";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { type AppVariable, appVariable } from "@ombrelay/foundation/process/app-variables";
import { type Environment, readBooleanWord } from "@ombrelay/foundation/process/environment-values";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { newSecret } from "@ombrelay/foundation/values/secrets";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { textsIn } from "@ombrelay/foundation/values/texts";
import { normalizeWorkspacePath, workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { projectFolderKey } from "../core/added-folders/project-folders.ts";
import {
  DEFAULT_HOST,
  DEFAULT_LOG_FORMAT,
  DEFAULT_LOG_REQUESTS,
  DEFAULT_PORT,
  DEFAULT_TIMEOUT_MS,
  getDefaultCorsOrigins,
} from "../core/config/defaults.ts";
import {
  asServerConfig,
  type CliOptions,
  type ServerConfig,
  type SettingSource,
} from "../core/config/server-config.ts";
import { isProject } from "../core/config/workspace-info.ts";
import { createEngineInstances } from "../core/engine-client/instances.ts";
import { createMcpTries } from "../core/engine-client/mcp-tries.ts";
import { buildWorkspaceInfos, type WorkspaceEntry } from "../core/workspaces/entries.ts";
import { eachOnce, readServerConfigFile } from "../core/workspaces/server-file.ts";
import { listOf, numberOf } from "./command-line.ts";

/** A blank text counts as not given, wherever it comes from. */
export async function resolveServerConfig(
  options: CliOptions,
  env: Environment = process.env,
  readFile = readServerConfigFile,
): Promise<ServerConfig> {
  const configPath = options.configPath?.trim() || serverRoots({ env }).server.configFile;
  const file = await readFile(configPath);
  const set = (variable: AppVariable) => appVariable(variable, env);

  const host = firstText(options.host, set("OMBRELAY_HOST"), file["host"]);
  const token = firstText(options.token, set("OMBRELAY_TOKEN"), file["token"]);
  const hostToken = firstText(options.hostToken, set("OMBRELAY_HOST_TOKEN"), file["hostToken"]);
  const ofEngine = (key: keyof EngineConnection, variable: AppVariable) =>
    firstText(options[key], set(variable), file[key])?.text;
  const engine: EngineConnection = {
    opencodeBaseUrl: ofEngine("opencodeBaseUrl", "OMBRELAY_OPENCODE_BASE_URL"),
    opencodeDirectory: ofEngine("opencodeDirectory", "OMBRELAY_OPENCODE_DIRECTORY"),
    opencodeUsername: ofEngine("opencodeUsername", "OMBRELAY_OPENCODE_USERNAME"),
    opencodePassword: ofEngine("opencodePassword", "OMBRELAY_OPENCODE_PASSWORD"),
  };

  const paths = firstFilled(textsIn(options.workspaces), listOf(set("OMBRELAY_WORKSPACES")));
  const { knownProjects } = options;
  const served = await servedFolders(
    file,
    dirname(resolve(configPath)),
    paths,
    engine,
    knownProjects,
  );

  const approval = isRecord(file["approval"]) ? file["approval"] : {};
  const mode = options.approvalMode ?? set("OMBRELAY_APPROVAL_MODE") ?? approval["mode"];
  const timeoutMs = set("OMBRELAY_APPROVAL_TIMEOUT_MS") ?? approval["timeoutMs"];
  const origins = firstFilled(listOf(set("OMBRELAY_CORS_ORIGINS")), textsIn(file["corsOrigins"]));

  return asServerConfig({
    host: host?.text ?? DEFAULT_HOST,
    port: options.port ?? numberOf(set("OMBRELAY_PORT") ?? file["port"]) ?? DEFAULT_PORT,
    token: token?.text ?? newSecret(),
    hostToken: hostToken?.text ?? newSecret(),
    tokenSource: token?.source ?? "generated",
    hostTokenSource: hostToken?.source ?? "generated",
    configPath,
    approval: {
      mode: mode === "auto" ? "auto" : "manual",
      timeoutMs: options.approvalTimeoutMs ?? numberOf(timeoutMs) ?? DEFAULT_TIMEOUT_MS,
    },
    corsOrigins: options.corsOrigins ?? firstFilled(origins, getDefaultCorsOrigins()),
    ...served,
    readOnly:
      options.readOnly ??
      readOnlyWord(env["OMBRELAY_READONLY"]) ??
      switchOf(file["readOnly"]) ??
      false,
    startedAt: steadyNow(),
    logFormat:
      options.logFormat ??
      logFormatOf(set("OMBRELAY_LOG_FORMAT")) ??
      logFormatOf(file["logFormat"]) ??
      DEFAULT_LOG_FORMAT,
    logRequests:
      options.logRequests ??
      readBooleanWord(set("OMBRELAY_LOG_REQUESTS")) ??
      switchOf(file["logRequests"]) ??
      DEFAULT_LOG_REQUESTS,
    ...engine,
    engineInstances: createEngineInstances(),
    mcpTries: createMcpTries(),
  });
}

type EngineConnection = Pick<
  ServerConfig,
  "opencodeBaseUrl" | "opencodeDirectory" | "opencodeUsername" | "opencodePassword"
>;

/** The workspaces and the folders they may lie in. `paths` replace the file's workspaces. */
async function servedFolders(
  file: Record<string, unknown>,
  folder: string,
  paths: readonly string[],
  engine: EngineConnection,
  knownProjects?: readonly WorkspaceEntry[],
): Promise<Pick<ServerConfig, "workspaces" | "authorizedRoots">> {
  const stored = Array.isArray(file["workspaces"]) ? file["workspaces"].filter(isRecord) : [];
  const known = [...stored, ...(knownProjects ?? [])];
  const named = await Promise.all(paths.map((path) => entryOfFolder(path, known, folder)));
  // The desktop names its projects by their folders, which a remote workspace hasn't.
  const remote = knownProjects ? stored.filter((one) => one.workspaceType === "remote") : [];
  const entries = named.length > 0 ? [...named, ...remote] : stored;
  const isOnly = (named.length || stored.length) === 1;
  const infos = await buildWorkspaceInfos(
    entries.map((entry) => withEngine(entry, engine, isOnly)),
    folder,
  );
  const workspaces = eachOnce(infos);
  const roots = textsIn(file["authorizedRoots"]).map((root) => resolve(folder, root));
  if (roots.length > 0 && named.length === 0) return { workspaces, authorizedRoots: roots };
  // A folder given at the start is always served, whatever an earlier run saved.
  const own = workspaces.filter(isProject).map(({ path }) => path);
  return { workspaces, authorizedRoots: [...new Set([...roots, ...own])] };
}

/**
 * A folder given by its path. Whatever is known of it still holds: its id, under which other records
 * are kept, its name, its other folders.
 */
async function entryOfFolder(
  path: string,
  known: readonly WorkspaceEntry[],
  folder: string,
): Promise<WorkspaceEntry> {
  const knownAs = (place: string) =>
    known.find(({ id, workspaceType, path: own }) => {
      if (workspaceType === "remote" || typeof own !== "string" || !own.trim()) return false;
      const isItsPath =
        projectFolderKey(resolve(folder, own.trimStart())) === projectFolderKey(place);
      // An earlier version may have stored where a link in the folder's place leads.
      return isItsPath || id === workspaceIdForPath(place);
    });
  // Relative to the current folder, as everything on a command line.
  const full = resolve(path.trimStart());
  return { ...(knownAs(full) ?? knownAs(await normalizeWorkspacePath(full))), path: full };
}

/** An entry that names no engine of its own gets the server's. */
function withEngine(
  entry: WorkspaceEntry,
  engine: EngineConnection,
  isOnly: boolean,
): WorkspaceEntry {
  // Another machine's server must not be sent this one's credentials.
  const isElsewhere = entry.workspaceType === "remote" && (entry.baseUrl || entry.ombrelayHostUrl);
  if (isElsewhere) return entry;
  return {
    ...entry,
    baseUrl: entry.baseUrl || engine.opencodeBaseUrl,
    directory: entry.directory || (isOnly ? engine.opencodeDirectory : undefined),
    opencodeUsername: entry.opencodeUsername || engine.opencodeUsername,
    opencodePassword: entry.opencodePassword || engine.opencodePassword,
  };
}

/** The first string that is given, untrimmed, and its source. */
function firstText(cli: unknown, env: unknown, file: unknown) {
  const sources: [SettingSource, unknown][] = [
    ["cli", cli],
    ["env", env],
    ["file", file],
  ];
  for (const [source, text] of sources) {
    if (typeof text === "string" && text.trim()) return { source, text };
  }
  return undefined;
}

const firstFilled = (...lists: string[][]) => lists.find((list) => list.length > 0) ?? [];

/** A boolean of the file, which a person may have written as a word. */
const switchOf = (value: unknown) => readBooleanWord(String(value));

/** Accepts fewer words than the other switches, and doesn't trim them. */
const readOnlyWord = (text = "") =>
  text.trim() ? ["true", "1", "yes"].includes(text.toLowerCase()) : undefined;

function logFormatOf(value: unknown) {
  const word = typeof value === "string" ? value.trim().toLowerCase() : "";
  if (word === "json") return "json";
  return ["pretty", "text", "human"].includes(word) ? "pretty" : undefined;
}
