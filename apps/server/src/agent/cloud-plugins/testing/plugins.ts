import type { ServerConfig } from "../../../core/config/server-config.ts";
import { pluginOf, writeInstalledCloudPlugins } from "../record.ts";
import { type CloudPluginResolved, readCloudPluginResolved } from "../resolved.ts";

/** An object of a plugin. Its id and title are its path, or its kind when it has no path. */
export const objectOf = (
  objectType: string,
  path: string | null,
  rawSourceText: string | null = "Text",
  version: object = {},
) => ({
  id: path ?? objectType,
  objectType,
  title: path ?? objectType,
  currentRelativePath: path,
  latestVersion: { id: "v1", rawSourceText, ...version },
});

export const serversOf = (mcpServers: object) =>
  objectOf("mcp", null, JSON.stringify({ mcpServers }));

/** The plugin "Sales Kit Plugin" with the id "p1", unless `plugin` says otherwise. */
export const resolvedOf = (objects: object[], plugin: object = {}): CloudPluginResolved =>
  readCloudPluginResolved({
    plugin: { id: "p1", name: "Sales Kit Plugin", ...plugin },
    memberships: objects.map((configObject) => ({ configObjectId: "any", configObject })),
  });

export const NAMESPACE = "sales-kit-f64551fc-plugin";
/** Begins the names of its MCP servers. */
export const SERVER_PREFIX = "plugin-f64551fc-";

/**
 * Records plugins as installed, each with one skill whose id is "c". Its folder is among the
 * installed skills.
 */
export const recordSkills = (
  config: ServerConfig,
  installed: { plugin: string; owner: "member" | "organization"; folder: string }[],
) =>
  writeInstalledCloudPlugins(config, (record) => ({
    ...record,
    plugins: Object.fromEntries(
      installed.map(({ plugin, owner, folder }) => {
        const path = `.opencode/skills/${folder}/SKILL.md`;
        const files = [{ configObjectId: "c", objectType: "skill", path }];
        return [plugin, pluginOf({ owner: { kind: owner }, files }, plugin)];
      }),
    ),
  }));
