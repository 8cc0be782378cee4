// The member's skills.
import { jsonResponse } from "../http/errors.ts";
import { listWorkspaceSkills } from "../skills/workspace-skills.ts";
import type { ServerConfig } from "../start/server-config.ts";
import type { WorkspaceOf } from "./create-routes.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig; workspaceOf: WorkspaceOf };

export const createSkillRoutes = ({ config, workspaceOf }: Needs): RouteHandlers => ({
  "GET /workspace/:id/skills": async (context) => {
    const workspace = await workspaceOf(context);
    return jsonResponse(await listWorkspaceSkills(config, workspace, context.reloadEvents));
  },
});
