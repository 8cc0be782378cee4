// Exports skills and MCP servers, from which a plugin for a marketplace is packed.
import { listMcp, type McpListItem } from "../../agent/connectors/layers.ts";
import { readSkillFile } from "../../agent/skills/skill-file.ts";
import { listSkills } from "../../agent/skills/store.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { redactMcpConfig } from "../../engine/configuration/secret-masking.ts";

type Asked = { config: ServerConfig; skills: readonly string[]; mcps: readonly string[] };

type Component =
  | { kind: "skill"; name: string; description: string; content: string }
  | {
      kind: "mcp";
      name: string;
      source: McpListItem["source"];
      config: unknown;
      /** The secrets that whoever installs the plugin must supply. */
      redactedKeys: string[];
    };

/** The components in the requested order, and the names that weren't found. */
export async function exportExtensions({ config, skills, mcps }: Asked) {
  const components: Component[] = [];
  const missing: { skills: string[]; mcps: string[] } = { skills: [], mcps: [] };

  const listedSkills = skills.length > 0 ? await listSkills() : [];
  for (const asked of skills) {
    const skill = listedSkills.find(({ name }) => name === asked);
    if (!skill) {
      missing.skills.push(asked);
      continue;
    }
    const { name, description, path } = skill;
    components.push({ kind: "skill", name, description, content: await readSkillFile(path) });
  }

  const listedMcps = mcps.length > 0 ? await listMcp(config) : [];
  for (const asked of mcps) {
    const item = listedMcps.find(({ name }) => name === asked);
    if (!item) {
      missing.mcps.push(asked);
      continue;
    }
    const { name, source } = item;
    components.push({ kind: "mcp", name, source, ...redactMcpConfig(item.config) });
  }
  return { components, missing };
}
