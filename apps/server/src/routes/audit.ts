// Who changed what in a workspace.
import { readAuditEntries } from "../core/changes/audit-log.ts";
import { jsonResponse } from "../core/http/errors.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

const DEFAULT_ENTRIES = 50;
const MOST_ENTRIES = 200;

type Needs = { workspaceOf: WorkspaceOf };

export const createAuditRoutes = ({ workspaceOf }: Needs): RouteHandlers => ({
  "GET /workspace/:id/audit": async (context) => {
    const workspace = await workspaceOf(context);
    // A missing limit becomes 0 and a word becomes NaN. Neither is above 0, so both give 50
    // entries, as does a negative number; 120 stays 120, and 500 is cut to 200.
    const asked = Number(context.url.searchParams.get("limit"));
    const limit = asked > 0 ? Math.min(asked, MOST_ENTRIES) : DEFAULT_ENTRIES;
    return jsonResponse({ items: await readAuditEntries(workspace, limit) });
  },
});
