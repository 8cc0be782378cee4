// The member's skills.

import { listWorkspaceSkills } from "../agent/skills/workspace-skills.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { jsonResponse } from "../core/http/errors.ts";
import { forgetOmbrelayConnectSkillCatalog } from "../features/rail/catalogue/catalogue.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig; workspaceOf: WorkspaceOf };

export const createSkillRoutes = ({ config, workspaceOf }: Needs): RouteHandlers => ({
  "GET /workspace/:id/skills": async (context) => {
    const workspace = await workspaceOf(context);
    if (context.url.searchParams.get("fresh") === "1") forgetOmbrelayConnectSkillCatalog(config);
    return jsonResponse(await listWorkspaceSkills(config, workspace, context.reloadEvents));
  },
});
