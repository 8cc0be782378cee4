// Gives an engine plugin the folder of an organisation's or a colleague's skill that the agent ran.
import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { readInstalledCloudPlugins } from "../agent/cloud-plugins/record.ts";
import { readOmbrelayConnectRail } from "../agent/connectors/rail-address.ts";
import { shareAsBuilt } from "../agent/skills/built-shares.ts";
import { readInstalledSkills } from "../agent/skills/clash-inputs.ts";
import type { OrgSkillCopies } from "../agent/skills/org-copies/upkeep.ts";
import { readStringField } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { requireClientScope } from "../core/http/authentication.ts";
import { readJsonBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import { externalFetch } from "../core/http/outbound.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = {
  config: ServerConfig;
  /** Undefined where none are kept. */
  copies: OrgSkillCopies | undefined;
};

/**
 * A capability alone asks for a colleague's share, which is already on disk if it is installed. A
 * capability with a digest asks for an organisation's skill, which is copied for the session if
 * need be.
 */
export const createOrgSkillCopyRoutes = ({ config, copies }: Needs): RouteHandlers => ({
  "POST /app/org-skills/copy": async (context) => {
    requireClientScope(context, "collaborator");
    const body = await readJsonBody(context.request);
    const capability = readStringField(body, "capability");
    const digest = readStringField(body, "digest");
    const sessionID = readStringField(body, "sessionID");
    // Must come before the check below, as a share needs no session.
    if (capability && !digest)
      return jsonResponse({ folder: await shareFolder(config, capability) });
    // The digest needs no check of its own: a capability without one has been answered above, so
    // here a missing digest means a missing capability too.
    if (!capability || !sessionID) {
      const message = "Name the skill's capability, its digest and the session.";
      throw new ApiError(400, "invalid_request", message);
    }
    return jsonResponse({
      folder: await copyFolder({ config, copies }, { capability, digest }, sessionID),
    });
  },
});

/**
 * Looks first among the shares as built, then among the installed skills as read afresh, and
 * answers with the folder that holds the skill's file. If neither has it, the plugin record is
 * read only to pick the message.
 */
async function shareFolder(config: ServerConfig, capability: string): Promise<string> {
  const roots = serverRoots({ configPath: config.configPath });
  const built = shareAsBuilt(roots, capability)?.share;
  // What was built may name a file that has since gone; the fresh read then decides.
  if (built && existsSync(built.file)) return dirname(built.file);
  const { shared } = await readInstalledSkills(config, roots);
  const share = shared.find((one) => one.capability === capability);
  if (share) return dirname(share.file);
  const { plugins } = await readInstalledCloudPlugins(config);
  // The closing colon keeps ids apart: `plugin:p1:` fits `plugin:p1:skills/report/SKILL.md` but
  // not a capability of `p10`.
  const waits = Object.values(plugins).some(
    ({ pluginId, skippedObjects }) =>
      skippedObjects && capability.startsWith(`plugin:${pluginId}:`),
  );
  const message = waits
    ? "This colleague's skill can run code, so its files are installed only once the member has allowed it."
    : "This colleague's skill is not installed on this computer.";
  throw new ApiError(404, "share_not_installed", message);
}

/**
 * Checks what this computer lacks before asking for a copy, so that each obstacle has its own
 * code: no store or no rail gives 503, a copy that failed gives 502.
 */
async function copyFolder(
  { config, copies }: Needs,
  skill: { capability: string; digest: string },
  sessionID: string,
): Promise<string> {
  // Comes before the rail, so a server that keeps no copies says so whether or not it is
  // connected.
  if (!copies) {
    const message = "Only the desktop app keeps organisation skills' files.";
    throw new ApiError(503, "org_skills_unavailable", message);
  }
  const address = await readOmbrelayConnectRail(config);
  if (!address) {
    const message = "This computer is not connected to the organisation's skills.";
    throw new ApiError(503, "rail_unavailable", message);
  }
  const rail = { ...address, fetch: externalFetch };
  // The store is asked for only now, when both checks have passed. A failed copy comes back as an
  // outcome with a reason, which goes into the message.
  const outcome = await (await copies.store()).ensureOrgSkillCopy({ ...skill, rail }, sessionID);
  if (outcome.ok) return outcome.folder;
  const message = `The skill's files could not be copied: ${outcome.reason}.`;
  throw new ApiError(502, "org_skill_copy_failed", message);
}
