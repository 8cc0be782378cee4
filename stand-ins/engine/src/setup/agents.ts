/*
 * Merges the built-in agents with the configured ones and gives each its full, ordered list of
 * permission rules. Markdown agents are first brought into the configuration's form, so they pass
 * through the same merge. Rules run from general to particular: defaults, the configuration's, the
 * agent's own, then its switched-off tools.
 */
import { join } from "node:path";
import { type Rule, rulesOf } from "../permissions/rules.ts";
import { longAnswersFolder, temporaryFolder } from "../tools/own-folders.ts";
import type { AgentConfig, Config } from "./config-file.ts";
import type { Document } from "./markdown.ts";
import type { Environment, Places } from "./places.ts";

export type Agent = Omit<AgentConfig, "permission" | "disable" | "tools"> & {
  name: string;
  mode: "primary" | "subagent" | "all";
  /** Every rule that applies to the agent, in order. */
  permission: Rule[];
};

const BUILT_IN: Record<string, AgentConfig> = {
  build: {
    mode: "primary",
    description: "Works on what the member asks for.",
    permission: { question: "allow" },
  },
  general: { mode: "subagent", description: "Works on a larger question in several steps." },
  explore: {
    mode: "subagent",
    description: "Looks around in files without changing any.",
    permission: { edit: "deny", write: "deny", apply_patch: "deny", bash: "deny", task: "deny" },
  },
};

/** What a Markdown file says of an agent, in the configuration's own form. */
export function agentOfDocument({ head, body }: Document): AgentConfig {
  // The body comes last and so replaces a `prompt` in the front matter.
  return { ...head, prompt: body };
}

export function readAgents(config: Config, environment: Environment, places: Places): Agent[] {
  const names = new Set([...Object.keys(config.agent ?? {}), ...Object.keys(BUILT_IN)]);
  const shared = [...defaultRules(environment, places), ...rulesOf(config.permission)];
  // The merge is one level deep: a configured `permission` for `build` replaces the built-in one
  // whole, including its `question: "allow"`, while an unmentioned `description` stays.
  return [...names]
    .map((name) => ({ name, settings: { ...BUILT_IN[name], ...config.agent?.[name] } }))
    .filter(({ settings }) => !settings.disable)
    .map(({ name, settings }) => {
      const { permission, tools, disable, ...others } = settings;
      // Only `false` yields a rule. A tool set to `true` adds none, so it doesn't lift a deny from
      // elsewhere.
      const switchedOff = Object.entries(tools ?? {}).filter(([, isOn]) => !isOn);
      return {
        ...others,
        name,
        mode: settings.mode ?? "all",
        permission: [
          ...shared,
          ...rulesOf(permission),
          ...rulesOf(Object.fromEntries(switchedOff.map(([tool]) => [tool, "deny"]))),
        ],
      };
    });
}

function defaultRules(environment: Environment, places: Places) {
  const own = [temporaryFolder(environment), longAnswersFolder(environment)];
  if (places.setupFolder) {
    own.push(join(places.setupFolder, "skill"), join(places.setupFolder, "skills"));
  }
  const folders = own.map((folder) => [`${folder.replaceAll("\\", "/")}/*`, "allow"]);
  return rulesOf({
    "*": "allow",
    question: "deny",
    doom_loop: "ask",
    external_directory: { "*": "ask", ...Object.fromEntries(folders) },
  });
}
