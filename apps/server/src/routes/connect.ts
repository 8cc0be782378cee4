// The Connect switch, the state of the capability rail, and the skills that it lists.

import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { readInstalledCloudPlugins } from "../agent/cloud-plugins/record.ts";
import { getConnectSnapshot } from "../agent/connectors/connect-snapshot.ts";
import { writeConnectState } from "../agent/connectors/connect-state.ts";
import { railChangesWhatIsCopied, skillsTheAgentIsOffered } from "../agent/skills/built-shares.ts";
import { askForSkillsReload } from "../agent/skills/folder-watch.ts";
import { isShare, withoutRemovedShares } from "../agent/skills/names.ts";
import type { OrgSkillCopies } from "../agent/skills/org-copies/upkeep.ts";
import { plainWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { renderOmbrelayConnectSkillInstruction } from "../features/rail/catalogue/prompt-block.ts";
import type { Rail } from "../features/rail/rail.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = {
  config: ServerConfig;
  rail: Rail;
  /** Undefined where none are kept. */
  orgSkillCopies: OrgSkillCopies | undefined;
};

export function createConnectRoutes({ config, rail, orgSkillCopies }: Needs): RouteHandlers {
  async function snapshot(query = new URLSearchParams()) {
    const given = (...names: string[]) =>
      names.map((name) => query.get(name)?.trim()).find((value) => value);
    const [provider, model] = [given("provider"), given("model")];
    const providerModel = provider && model ? { provider, model } : undefined;
    const isForTurn = query.get("only") === "routing";
    const { readOmbrelayCloudMcpHealth } = await import("../features/rail/health/report.ts");
    const state = await getConnectSnapshot(config, {
      workspaceId: given("workspaceId", "workspace"),
      directory: given("directory", "worktree"),
      readHealth: (workspace) =>
        readOmbrelayCloudMcpHealth({ ...rail.targetOf(workspace), providerModel, isForTurn }),
    });
    return { ok: true, schemaVersion: 1, ...state };
  }

  /** Without the record, the agent keeps all other skills, and may meet one that was removed. */
  async function removedPluginIds(): Promise<readonly string[]> {
    try {
      return (await readInstalledCloudPlugins(config)).dismissedPluginIds;
    } catch (error) {
      console.warn("[skills] could not read which plugins were removed:", messageOf(error));
      return [];
    }
  }

  return {
    "GET /experimental/connect/state": async ({ url }) =>
      jsonResponse(await snapshot(url.searchParams)),

    "GET /experimental/connect/skills": async ({ url, reloadEvents }) => {
      if (url.searchParams.get("fresh") === "1") rail.catalogue.forget();
      const catalogue = await rail.catalogue.read();
      if (catalogue.ok) void orgSkillCopies?.removeUnlisted(catalogue);
      const roots = serverRoots({ configPath: config.configPath });
      const offered = catalogue.ok ? skillsTheAgentIsOffered(roots, catalogue.skills) : [];
      // The agent asks at every turn, and most members are shared nothing.
      const removed = offered.some(isShare) ? await removedPluginIds() : [];
      const skills = withoutRemovedShares(offered, removed);
      if (catalogue.ok && railChangesWhatIsCopied(roots, catalogue.skills)) {
        askForSkillsReload(config, reloadEvents);
      }
      const read = catalogue.ok || catalogue.noRail === true;
      const instruction = renderOmbrelayConnectSkillInstruction(skills);
      // The agent asks at every turn and reads only the instruction; the list would double the bytes.
      const list = url.searchParams.get("only") === "instruction" ? {} : { skills };
      return jsonResponse({ ok: true, schemaVersion: 1, ...list, read, instruction });
    },

    "PUT /experimental/connect/state": plainWrite(async ({ readBody }) => {
      const { connectEnabled, ...others } = await readBody();
      if (typeof connectEnabled !== "boolean" || Object.keys(others).length > 0) {
        throw invalidPayload("connectEnabled must be a boolean");
      }
      await writeConnectState(config, { connectEnabled });
      return snapshot();
    }),
  };
}
