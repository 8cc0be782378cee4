// The Connect switch, and the state of the capability rail.

import { getConnectSnapshot } from "../agent/connectors/connect-snapshot.ts";
import { writeConnectState } from "../agent/connectors/connect-state.ts";
import { plainWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig };

export function createConnectRoutes({ config }: Needs): RouteHandlers {
  const snapshot = async (choice?: Parameters<typeof getConnectSnapshot>[1]) => ({
    ok: true,
    schemaVersion: 1,
    ...(await getConnectSnapshot(config, choice)),
  });

  return {
    "GET /experimental/connect/state": async ({ url }) => {
      const given = (...names: string[]) =>
        names.map((name) => url.searchParams.get(name)?.trim()).find((value) => value);
      return jsonResponse(
        await snapshot({
          workspaceId: given("workspaceId", "workspace"),
          directory: given("directory", "worktree"),
        }),
      );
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
