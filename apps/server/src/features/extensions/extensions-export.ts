// Exports skills and MCP servers, from which a plugin for a marketplace is packed.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { listMcp, type McpListItem } from "../../agent/connectors/layers.ts";
import { readSkillFile } from "../../agent/skills/skill-file.ts";
import { listSkills } from "../../agent/skills/store.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import {
  REDACTED_VALUE,
  redactMcpConfig,
  SECRET_OPTION_KEY,
} from "../../engine/configuration/secret-masking.ts";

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
    components.push({ kind: "mcp", name, source, ...redactForOthers(item.config) });
  }
  return { components, missing };
}

/**
 * Also masks secrets in the URL, which the member's own listing shows: an export leaves the
 * computer.
 */
function redactForOthers(entry: unknown): ReturnType<typeof redactMcpConfig> {
  const { config, redactedKeys } = redactMcpConfig(entry);
  if (!isRecord(config) || typeof config["url"] !== "string") return { config, redactedKeys };
  // As text, since parsing would encode the references in it.
  const url = config["url"]
    .replace(/^([^/?#]*\/\/[^/?#:]*:)[^/?#]+(?=@)/, (_all, before) => {
      redactedKeys.push("url.password");
      return before + REDACTED_VALUE;
    })
    .replace(/([?&])([^=&#]+)=[^&#]+/g, (pair, mark, name) => {
      if (!SECRET_OPTION_KEY.test(name)) return pair;
      redactedKeys.push(`url.query.${name}`);
      return `${mark}${name}=${REDACTED_VALUE}`;
    });
  return { config: { ...config, url }, redactedKeys };
}
