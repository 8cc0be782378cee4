// Turns a Claude Code plugin in a public GitHub repository into the form that the organisation's
// marketplaces deliver, so that one install serves both.

import { posix } from "node:path";
import { inPool } from "@ombrelay/foundation/async/map-bounded";
import { ownTurn } from "@ombrelay/foundation/async/own-turn";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { parseFrontmatter } from "@ombrelay/skills/front-matter";
import { ApiError } from "../../../core/http/errors.ts";
import { externalFetch } from "../../../core/http/outbound.ts";
import { readingFrontmatterOf } from "../content.ts";
import { whatServerRuns } from "../mcp-servers.ts";
import { planInstall } from "../plan.ts";
import type { CloudConfigObject, CloudPluginResolved, ObjectType } from "../resolved.ts";
import { textOrNull } from "../stored-values.ts";
import {
  collectMarkdown,
  collectMcpServers,
  collectSkills,
  HOOKS_FILE,
  locatePluginRoot,
  MANIFEST,
  MCP_FILE,
  type PluginFolder,
} from "./contents.ts";
import { type Fetch, openRepository } from "./repository.ts";
import { parseClaudePluginSource } from "./source.ts";

/**
 * A limit for the whole plugin, not for each type of component.
 */
const FILES_AT_ONCE = 6;

const HOOKS_SKIPPED =
  "This plugin declares hooks, which Ombrelay does not support yet. Hooks were skipped.";
const TREE_CUT_SHORT =
  "This repository is too large for GitHub to list whole, so parts of the plugin may be missing.";
const NOTHING_TO_INSTALL =
  "This plugin has no MCP servers, skills, commands, or agents Ombrelay can install.";

const UNVERSIONED = { currentRelativePath: null, status: "active", updatedAt: null };

/**
 * Follows from what the function returns, so a change to the preview reaches the users of this
 * type without an edit here.
 */
export type ClaudePluginBundle = Awaited<ReturnType<typeof resolveClaudePluginBundle>>;

/** `installWarnings` are those of the preview that an install repeats. */
export async function resolveClaudePluginBundle(
  { url, ref }: { url: string; ref?: string },
  fetch: Fetch = externalFetch,
) {
  const source = parseClaudePluginSource(url);
  const repository = await openRepository(source, nonBlank(ref), fetch);
  // The root can lie deeper than the folder in the address, as when the only manifest is in
  // "kit/".
  const folder = { repository, root: locatePluginRoot(repository) };
  const { manifest, name } = await readManifest(folder);
  const { owner, repo } = source;
  const { dir } = repository;
  // Built from the address's folder and not from the root that was found: "o/r" with the folder
  // "sub" gives "github:o/r#sub", while a plugin discovered in "kit/" stays "github:o/r".
  const id = `github:${owner}/${repo}${dir ? `#${dir}` : ""}`;

  const skills = collectSkills(folder, manifest.skills);
  const mcp = await collectMcpServers(folder, {
    declared: manifest.mcpServers,
    pluginName: name,
  });
  // The order of these keys is the order of the components in the preview and of the memberships.
  const components = await readComponents(folder, {
    skill: skills.paths,
    command: collectMarkdown(folder, manifest.commands, "commands"),
    agent: collectMarkdown(folder, manifest.agents, "agents"),
  });
  const objects = [...components, ...mcpObjectOf(folder, { id, name }, mcp.payload)];
  // Thrown before planning, and only if there is neither a component nor a usable server.
  if (objects.length === 0) throw new ApiError(400, "plugin_empty", NOTHING_TO_INSTALL);

  const description = textOrNull(manifest.description);
  const resolved: CloudPluginResolved = {
    plugin: { id, name, description, updatedAt: null },
    memberships: objects.map((configObject) => ({ configObjectId: configObject.id, configObject })),
  };
  // The plan is made for the preview too, because it decides which components get a place. Of two
  // skills that would get the same name, one is missing from its entries and is explained in its
  // warnings.
  const plan = await planInstall(resolved, null);
  const placed = new Set(plan.entries.map(({ configObjectId }) => configObjectId));
  // Tests for the key and not its value, so `"hooks": null` also counts as declaring hooks.
  const hasHooks = "hooks" in manifest || repository.files.has(folder.root + HOOKS_FILE);
  const installWarnings = repository.isTruncated ? [TREE_CUT_SHORT] : [];
  const preview = {
    pluginId: id,
    name,
    description,
    version: textOrNull(manifest.version),
    source: { owner, repo, ref: repository.ref, dir },
    components: [
      ...[...mcp.servers].map(([name, server]) => ({
        type: "mcp",
        name,
        description: whatServerRuns(server),
      })),
      ...components
        .filter(({ id }) => placed.has(id))
        .map(({ objectType: type, title, description }) => ({ type, name: title, description })),
    ],
    warnings: [
      ...(hasHooks ? [HOOKS_SKIPPED] : []),
      ...skills.warnings,
      ...mcp.warnings,
      ...plan.warnings,
      ...installWarnings,
    ],
  };
  return { resolved, preview, installWarnings };
}

/**
 * Throws a 400 that names the manifest's path if the content is not a JSON object or has no usable
 * name. A blank `displayName` falls back to `name`.
 */
async function readManifest({ repository, root }: PluginFolder) {
  const path = root + MANIFEST;
  const invalid = (why: string) => new ApiError(400, "invalid_plugin_manifest", `${path} ${why}`);
  const manifest = jsonIn(await repository.read(path));
  if (!isRecord(manifest)) throw invalid("is not valid JSON");
  const name = nonBlank(manifest.displayName) ?? nonBlank(manifest.name);
  if (!name) throw invalid("is missing a plugin name");
  return { manifest, name };
}

function readComponents(
  { repository }: PluginFolder,
  paths: Partial<Record<ObjectType, string[]>>,
): Promise<CloudConfigObject[]> {
  // The types are flattened into one list so that a single pool bounds all the reads.
  // `Object.entries` widens the keys to strings, hence the cast.
  const files = Object.entries(paths).flatMap(([objectType, ofType]) =>
    ofType.map((path) => ({ objectType: objectType as ObjectType, path })),
  );
  // `failed` is passed on as the abort signal of the read, which lets a request under way be
  // stopped.
  return inPool(files, FILES_AT_ONCE, async ({ objectType, path }, failed) => {
    const rawSourceText = await repository.read(path, failed);
    await ownTurn();
    // Front matter that can't be parsed is refused here, with the file's path in the message,
    // before anything is planned.
    const { data } = readingFrontmatterOf(path, () => parseFrontmatter(rawSourceText));
    // A skill without a name takes that of its folder: "skills/a-b/SKILL.md" becomes "a-b".
    // Commands and agents are named by their file, whatever their front matter says.
    const skillName = nonBlank(data.name) ?? posix.basename(posix.dirname(path));
    // The git object id depends on the content alone, so it stays the same until the file is
    // changed.
    const versionId = repository.files.get(path) ?? path;
    return {
      id: path,
      objectType,
      title: objectType === "skill" ? skillName : posix.basename(path, ".md"),
      description: textOrNull(data.description),
      ...UNVERSIONED,
      latestVersion: { id: versionId, rawSourceText, normalizedPayloadJson: null },
    };
  });
}

/**
 * Puts all the servers into one object, as they have no file each. Returns a list so that a plugin
 * without servers adds nothing when it is spread.
 */
function mcpObjectOf(
  { repository, root }: PluginFolder,
  plugin: { id: string; name: string },
  mcpServers: Record<string, object>,
): CloudConfigObject[] {
  if (Object.keys(mcpServers).length === 0) return [];
  const id = `${plugin.id}/mcp`;
  // The version is the object id of ".mcp.json", or the object's own id if the plugin has no such
  // file and its servers come from elsewhere.
  const latestVersion = {
    id: repository.files.get(root + MCP_FILE) ?? id,
    rawSourceText: null,
    normalizedPayloadJson: { mcpServers },
  };
  const title = `${plugin.name} MCP`;
  return [{ id, objectType: "mcp", title, description: null, ...UNVERSIONED, latestVersion }];
}
