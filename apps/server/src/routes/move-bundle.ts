// Moving a member's pages from another assistant. Only the desktop's own window may.
import type { ServerConfig } from "../core/config/server-config.ts";
import { requireClientScope } from "../core/http/authentication.ts";
import { readJsonBody } from "../core/http/bodies.ts";
import { jsonResponse } from "../core/http/errors.ts";
import type { RouteHandler } from "../core/http/routing.ts";
import { localFolderOf, resolveWorkspaceWithoutBootstrap } from "../core/workspaces/resolve.ts";
import type { createMove } from "../features/artifacts/move/move.ts";
import { assertFolder } from "./project-folder.ts";
import type { RouteHandlers } from "./table.ts";

type Move = ReturnType<typeof createMove>;

/**
 * All three routes go through one `move` object, which is made at the first request that passes
 * the checks.
 */
export function createMoveBundleRoutes({ config }: { config: ServerConfig }): RouteHandlers {
  async function folderOf(id: string): Promise<string> {
    const folder = localFolderOf(resolveWorkspaceWithoutBootstrap(config, id));
    // Making the folder anew would hide that it was moved, or that its drive is unplugged.
    await assertFolder(folder);
    return folder;
  }
  // Holds the promise and not its result, so that requests arriving while the module loads share
  // one load and one `createMove`.
  let move: Promise<Move> | undefined;

  // The scope and the body are checked before the import, so a refused request doesn't load the
  // module. `name` is a key of `Move`, which ties each route to an existing step at compile time.
  const step =
    (name: keyof Move): RouteHandler =>
    async (context) => {
      requireClientScope(context, "collaborator");
      const body = await readJsonBody(context.request);
      move ??= import("../features/artifacts/move/move.ts").then(({ createMove }) =>
        createMove({ folderOf }),
      );
      return jsonResponse(await (await move)[name](body));
    };

  return {
    "POST /app/move/preview": step("preview"),
    "POST /app/move/place": step("place"),
    "POST /app/move/import": step("import"),
  };
}
