// The configuration for the maker's own engine, the harness, which has no shell and no plugins and
// brings its own instructions. It is derived from the other engine's document, so that nothing is
// decided twice.

import { join } from "node:path";
import { appVariable, isSwitchedOn } from "@ombrelay/foundation/process/app-variables";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../../core/config/server-config.ts";
import {
  type OrgControlValues,
  orgControlDenies,
  orgControlsPromptLine,
} from "../../core/state/organisation-controls.ts";
import {
  buildOmbrelayRuntimeConfigObjectFromSnapshot,
  type EngineConfig,
  engineConfigText,
} from "./render.ts";
import { runtimeSnapshot } from "./snapshot.ts";

/** Whether the program is the harness, by its name: "plenvo-harness", also with a target triple. */
export function isHarnessBinary(program: string | undefined): boolean {
  const name = program?.trim().split(/[\\/]/).at(-1) ?? "";
  return /^plenvo-harness(-[\w.-]+)?(\.exe)?$/i.test(name);
}

export type HarnessFacts = {
  orgControls: OrgControlValues;
  /** The engine's folder of skills and instructions. */
  configRoot: string;
  /** The skills that the app ships. */
  bundledSkills?: string | undefined;
  /** A developer's override of how many tokens a chat may take. */
  contextBudget?: number | undefined;
  /** Whether it may run scripts in its own interpreter. */
  run: boolean;
};

export function harnessRuntimeConfig(document: EngineConfig, facts: HarnessFacts) {
  const { default_agent, enabled_providers, provider, permission, mcp, instructions } = document;
  const { orgControls, configRoot, bundledSkills, contextBudget, run } = facts;
  return {
    default_agent,
    enabled_providers,
    ...(provider && { provider }),
    permission,
    mcp,
    ...(instructions && { instructions }),
    // Read only by the harness, which never includes it when asked for its configuration.
    harness: {
      version: 1,
      ...(contextBudget !== undefined && { contextBudget }),
      ...(run && { run }),
      agents: harnessAgents(document),
      models: harnessModels(document),
      skills: [join(configRoot, "skills")],
      ...(bundledSkills && { bundledSkills }),
      instructions: [join(configRoot, "AGENTS.md"), ...(instructions ?? [])],
      organisation: orgControlsPromptLine(orgControls) ?? null,
      denies: Object.keys(orgControlDenies(orgControls)),
    },
  };
}

const harnessAgents = ({ agent }: EngineConfig) =>
  Object.fromEntries(
    Object.entries(agent).flatMap(([name, settings]) => {
      if ("disable" in settings) return [];
      const { prompt, permission, tools, ...rest } = settings;
      return [[name, rest]];
    }),
  );

const harnessModels = ({ provider = {} }: EngineConfig) =>
  Object.fromEntries(
    Object.entries(provider).flatMap(([id, { models }]) =>
      Object.entries(fieldsOf(models)).map(([model, entry]) => {
        const { budget, output } = fieldsOf(fieldsOf(entry).limit);
        const limits = {
          ...(typeof budget === "number" && { budget }),
          ...(typeof output === "number" && { output }),
        };
        return [`${id}/${model}`, limits];
      }),
    ),
  );

export async function buildHarnessRuntimeConfig(config: ServerConfig): Promise<string> {
  const { roots, record, options } = await runtimeSnapshot(config);
  const document = buildOmbrelayRuntimeConfigObjectFromSnapshot(record, options);
  return engineConfigText(
    harnessRuntimeConfig(document, {
      orgControls: options.orgControls,
      configRoot: roots.engine.configRoot,
      bundledSkills: config.bundledSkillsDir,
      contextBudget: contextBudgetFromEnv(),
      run: runFromEnv(),
    }),
  );
}

export function contextBudgetFromEnv(env: Environment = process.env): number | undefined {
  const tokens = Number(appVariable("OMBRELAY_HARNESS_CONTEXT_BUDGET", env));
  return Number.isSafeInteger(tokens) && tokens > 0 ? tokens : undefined;
}

/** The desktop sets it when it runs the harness. */
export const runFromEnv = (env: Environment = process.env): boolean =>
  isSwitchedOn("OMBRELAY_HARNESS_RUN", env);
