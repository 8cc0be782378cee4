// Works out everything that an install will write. Whatever can be refused is refused here, before
// the first write.
import { inPool } from "@ombrelay/foundation/async/map-bounded";
import { ownTurn } from "@ombrelay/foundation/async/own-turn";
import { OPENCODE_MCP_IMPORT_PATH_PREFIX } from "@ombrelay/foundation/database/install-record-paths";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import type { McpConfig } from "@ombrelay/types/mcp-config";
import type { PluginFileReader } from "../../core/desktop-slots/plugin-file-reader.ts";
import { ApiError } from "../../core/http/errors.ts";
import { validateMcpConfig, validateMcpName } from "../connectors/entry-rules.ts";
import { readingFrontmatterOf, textFileOf } from "./content.ts";
import { definedServers, noServerFound, pluginMcpName, readPluginServers } from "./mcp-servers.ts";
import { placeCloudSkillObject, pluginNamespace, skillNamesOf } from "./placement.ts";
import type { ImportedPluginFile, SkippedObject } from "./record.ts";
import type {
  CloudConfigObject,
  CloudPluginResolved,
  ConfigObjectVersion,
  ObjectType,
} from "./resolved.ts";
import { digestsOf } from "./server-updates.ts";

/**
 * Turns a resolved plugin into an InstallPlan: the texts, bytes and server entries to write, with
 * the warnings that go along. planInstall first settles what must wait for the member, then has
 * stepsFor turn each remaining object into steps, a few at a time. withoutReplaced drops objects
 * that clash over one path before the steps are sorted into the plan's lists. An unsafe path or a
 * clash costs one object and leaves a warning, while an invalid server entry or a failed fetch
 * throws an ApiError.
 */
const FETCHES_AT_ONCE = 4;
const OBJECT_TYPES_NEEDING_CONFIRMATION: ObjectType[] = ["mcp", "hook", "tool", "agent", "command"];

export type PlannedFile = { entry: ImportedPluginFile; content: string | Uint8Array };
export type PlannedServer = { entry: ImportedPluginFile; name: string; server: McpConfig };
/**
 * The cases have no tag, so code tells them apart by the keys `content`, `server` and `warning`;
 * `entry` marks the first two.
 */
type Step = PlannedFile | PlannedServer | { warning: string };

export type InstallPlan = {
  /** In the order of the plugin's objects. */
  entries: ImportedPluginFile[];
  files: PlannedFile[];
  servers: PlannedServer[];
  warnings: string[];
  skipped: SkippedObject[];
};

type Source = {
  pluginId: string;
  namespace: string;
  skillNameAt(path: string): string;
  readFile: PluginFileReader | null;
  knownServers: readonly string[];
};

/** `knownServers` are the names of servers that are installed or have tool settings. */
export async function planInstall(
  { plugin, memberships }: CloudPluginResolved,
  readFile: PluginFileReader | null,
  knownServers: readonly string[] = [],
): Promise<InstallPlan> {
  const objects = memberships.flatMap(({ configObject }) => configObject ?? []);
  // Also true where no answer is needed, as for an organization's plugin that carries no
  // `confirmation`.
  const isConfirmed = !waitsForMember(plugin);
  // A share with report/SKILL.md and report/run.sh yields just the script here. The plan is then
  // returned with no entries at all, though its warnings and `skipped` name the script alone.
  const executable = isConfirmed ? [] : objects.filter(canRunCode);
  // The plugin waits as a whole, so that a skill never arrives without the scripts it uses.
  if (executable.length > 0) return heldBack(executable, "it can run code");
  // Colleagues' shares arrive unasked, and a context file speaks to the agent in every chat.
  const isHeld = ({ objectType }: CloudConfigObject) => !isConfirmed && objectType === "context";
  const held = heldBack(objects.filter(isHeld), "it would instruct the agent in every chat");

  const namespace = pluginNamespace(plugin.name, plugin.id);
  const allowed = objects.filter((object) => !isHeld(object));
  const skillNameAt = skillNamesOf(allowed, namespace);
  const source = { pluginId: plugin.id, namespace, skillNameAt, readFile, knownServers };
  const found = await inPool(allowed, FETCHES_AT_ONCE, (one) => stepsFor(one, source));
  // Must come before the split into lists, because a placed step feeds both `entries` and either
  // `files` or `servers`, and these have to agree.
  const steps = withoutReplaced(found.flat());
  return {
    entries: steps.flatMap((step) => ("entry" in step ? step.entry : [])),
    files: steps.filter((step) => "content" in step),
    servers: steps.filter((step) => "server" in step),
    warnings: [
      ...held.warnings,
      ...steps.flatMap((step) => ("warning" in step ? step.warning : [])),
    ],
    skipped: held.skipped,
  };
}

/** Two objects of one name go to one place, such as the commands git/commit.md and svn/commit.md. */
function withoutReplaced(steps: Step[]): Step[] {
  const placed = steps.filter((step) => "entry" in step);
  // A Map keeps the last value set for a key, so of several objects at one path the last wins. If
  // git/commit.md and svn/commit.md share a path, in that order, svn's id stays and git's step
  // turns into a warning.
  const last = new Map(placed.map(({ entry }) => [entry.path, entry.configObjectId]));
  return steps.map((step) => {
    if (!("entry" in step)) return step;
    const { path, configObjectId, objectType, title } = step.entry;
    if (last.get(path) === configObjectId) return step;
    const warning = `${objectType} component "${title}" was not installed, because the plugin has another one of that name.`;
    return { warning };
  });
}

/** The confirmation decides, whoever owns the plugin. Without one, only a share is held back. */
const waitsForMember = ({ confirmation, owner }: CloudPluginResolved["plugin"]) =>
  confirmation ? confirmation !== "confirmed" : owner?.kind === "member";

/**
 * The suffix test respects letter case: a skill's notes.md passes, while run.sh and NOTES.MD count
 * as code.
 */
const canRunCode = ({ objectType, currentRelativePath: path }: CloudConfigObject) =>
  OBJECT_TYPES_NEEDING_CONFIRMATION.includes(objectType) ||
  (objectType === "skill" && Boolean(path) && !path?.endsWith(".md"));

const sourceNameOf = (object: CloudConfigObject) => object.currentRelativePath || object.title;

/**
 * Shaped as a full plan, so planInstall can return it as it is or take just its warnings and
 * `skipped`.
 */
const heldBack = (waiting: CloudConfigObject[], why: string): InstallPlan => ({
  entries: [],
  files: [],
  servers: [],
  warnings: waiting.map(
    ({ objectType, title }) =>
      `${objectType} component "${title}" was not installed because ${why} and was shared by a colleague.`,
  ),
  skipped: waiting.map((object) => ({ objectType: object.objectType, path: sourceNameOf(object) })),
});

/**
 * `updatedAt` is what sync/compare.ts later holds against the cloud's time, and updatedServer uses
 * `versionId` where the earlier record has no digests.
 */
const entryFor = (object: CloudConfigObject, path: string): ImportedPluginFile => ({
  configObjectId: object.id,
  versionId: object.latestVersion?.id ?? null,
  objectType: object.objectType,
  title: object.title,
  path,
  updatedAt: object.updatedAt,
});

async function stepsFor(object: CloudConfigObject, from: Source): Promise<Step[]> {
  const { objectType: kind, latestVersion: version } = object;
  const { namespace } = from;
  // Comes before the status check, because serverSteps answers an inactive object with a warning,
  // whereas the next line drops other kinds without one.
  if (kind === "mcp") return serverSteps(object, from);
  if (object.status !== "active" || !version) return [];
  if (kind === "skill") {
    const placement = placeCloudSkillObject(object.currentRelativePath, namespace);
    if (placement.as === "unsafe") return notInstalled(object, placement.why);
    // Bypasses the text handling below, which may append a newline and so would break the
    // byte-for-byte copy.
    if (placement.as === "file") return keptSkillFile(object, version, placement.path, from);
  }
  const { rawSourceText: source } = version;
  if (source === null) return [];
  await ownTurn();
  const { path, text } = readingFrontmatterOf(sourceNameOf(object), () =>
    textFileOf(object, { kind, source }, from),
  );
  return [{ entry: entryFor(object, path), content: text.endsWith("\n") ? text : `${text}\n` }];
}

async function serverSteps(object: CloudConfigObject, from: Source): Promise<Step[]> {
  const { id, title, status, latestVersion: version } = object;
  const failed = `MCP component "${title}" could not be installed`;
  if (status !== "active") return [{ warning: `${failed} because it is not active.` }];
  const document = version?.normalizedPayloadJson ?? jsonIn(version?.rawSourceText ?? "");
  const read = await readPluginServers(definedServers(document, title));
  const hasNone = read.servers.size === 0 && read.warnings.length === 0;
  // If nothing was read and nothing was warned about, the component's title gets the one warning;
  // otherwise each unreachable server gets its own, beside those that were read.
  const missing = (hasNone ? [title] : read.unreachable).map(noServerFound);
  const steps = [...read.servers].map(([given, server]): Step => {
    const name = pluginMcpName(given, id, from);
    try {
      validateMcpName(name);
      validateMcpConfig(server);
    } catch (cause) {
      // An ApiError is reworded to name the component and server, keeping its status and code;
      // anything else passes through unchanged. Either way the throw discards this object's other
      // servers too.
      if (!(cause instanceof ApiError)) throw cause;
      const message = `${failed}, because of its server ${name}. ${cause.message}`;
      throw new ApiError(cause.status, cause.code, message, undefined, { cause });
    }
    const entry = entryFor(object, OPENCODE_MCP_IMPORT_PATH_PREFIX + name);
    // The digests let updatedServer tell on the next install which values the plugin itself
    // changed, without the record holding the values.
    return { entry: { ...entry, serverDigests: digestsOf(server) }, name, server };
  });
  return [...steps, ...[...read.warnings, ...missing].map((warning) => ({ warning }))];
}

const notInstalled = (object: CloudConfigObject, why: string): Step[] => [
  { warning: `Skill file "${sourceNameOf(object)}" was not installed: ${why}` },
];

/** A file beside a SKILL.md, byte for byte. One that isn't text is fetched from the cloud. */
async function keptSkillFile(
  object: CloudConfigObject,
  { rawSourceText: text, contentSha256 }: ConfigObjectVersion,
  path: string,
  { pluginId, readFile }: Source,
): Promise<Step[]> {
  let content: Uint8Array;
  // Tested against null, so an empty text still makes a file. Without text, a fetch needs a
  // checksum, so fetched bytes are always checked below.
  if (text !== null) content = Buffer.from(text);
  else if (!contentSha256) return [];
  else if (!readFile) return notInstalled(object, "this app cannot fetch a file that is not text.");
  else content = await readFile(pluginId, object.id).catch((cause) => unavailable(object, cause));

  // Only a warning, since fetching it again would give the same bytes.
  if (contentSha256 && digestOf(content) !== contentSha256) {
    return notInstalled(object, "it does not match the checksum its plugin names.");
  }
  return [{ entry: entryFor(object, path), content }];
}

/**
 * The `never` return type lets the `catch` above leave `content` a plain Uint8Array.
 */
function unavailable(object: CloudConfigObject, cause: unknown): never {
  const message = `Skill file "${sourceNameOf(object)}" could not be fetched.`;
  throw new ApiError(502, "plugin_file_unavailable", message, undefined, { cause });
}
