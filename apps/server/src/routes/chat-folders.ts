// The folders that the member added to a chat with no project. Only the desktop's window may ask: the
// agent has a client's token too, and must not widen its own reach.
import { givenPath } from "@ombrelay/foundation/files/look-up";
import { pathTextOf } from "@ombrelay/foundation/values/texts";
import { addFolder, checkFolder, removeFolder } from "../core/added-folders/change-folders.ts";
import { addedFoldersFile } from "../core/added-folders/engine-rules.ts";
import { readChatFoldersAt } from "../core/added-folders/read-record.ts";
import { searchAddedFolders } from "../core/added-folders/search.ts";
import { plainWrite, type WriteContext } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { createWorkspaceOpencodeClient } from "../core/engine-client/client.ts";
import { parseOptionalPositiveInteger } from "../core/http/bodies.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import { resolveWorkspaceWithoutBootstrap } from "../core/workspaces/resolve.ts";
import { chatIn } from "./chats.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * Applies when the request names no limit.
 */
const USUAL_FILES = 50;
/**
 * A larger limit is cut to this without an error: 500 searches for 200.
 */
const MOST_FILES = 200;

type Needs = { config: ServerConfig; workspaceOf: WorkspaceOf; home?: string };

export function createChatFolderRoutes({ config, workspaceOf, home }: Needs): RouteHandlers {
  /** What is recorded for the chat; nothing for one that the record doesn't name. */
  const entryOf = ({ params }: RouteContext) => {
    // The returned workspace isn't used. If the lookup throws, the request ends here, before the
    // record is read.
    resolveWorkspaceWithoutBootstrap(config, params["id"] ?? "");
    // An absent chat id becomes an empty string and is looked up like any other, whereas the
    // changing routes refuse it through `chatIn`.
    return readChatFoldersAt(addedFoldersFile(config), params["sessionId"]?.trim() ?? "");
  };

  // Shared by POST and DELETE, so both read the path in the same way, and a folder can be removed
  // by the link that it was added through. The body is validated before the workspace is resolved
  // or a client is made.
  const changeIn = async (context: WriteContext) => {
    const body = await context.readBody();
    const path = pathTextOf(body["path"]);
    // The default covers only a missing field. A `check` of null or "yes" stays as it is and fails
    // the test below, so an odd value can't turn a check into a change.
    const { check = false } = body;
    if (!path || typeof check !== "boolean") {
      throw invalidPayload("path is required");
    }
    const client = createWorkspaceOpencodeClient(config, await workspaceOf(context));
    const chat = chatIn(context);
    // `check` is returned beside the change, not in it, because it decides which function gets the
    // change.
    return { change: { config, home, client, chat, path: await givenPath(path) }, check };
  };

  return {
    "GET /workspace/:id/sessions/:sessionId/folders": async (context) =>
      jsonResponse({ folders: (await entryOf(context)).folders }),

    "GET /workspace/:id/sessions/:sessionId/folders/files": async (context) => {
      // One read of the record supplies all three values, so they describe the same moment.
      const { folders, removed, scheduled } = await entryOf(context);
      const { searchParams } = context.url;
      // `??` gives the usual number only when the limit is absent.
      const asked = parseOptionalPositiveInteger(searchParams.get("limit"), "limit") ?? USUAL_FILES;
      const query = searchParams.get("query") ?? "";
      // Nobody types in a scheduled run's chat.
      const files = scheduled
        ? []
        : await searchAddedFolders(folders, removed, query, Math.min(asked, MOST_FILES));
      return jsonResponse({ files });
    },

    "POST /workspace/:id/sessions/:sessionId/folders": plainWrite(async (context) => {
      const { change, check } = await changeIn(context);
      // Returns before `addFolder`, so a check never goes on to add the folder.
      if (check) return { ok: true, oneClick: await checkFolder(change) };
      return { folders: await addFolder(change) };
    }),

    "DELETE /workspace/:id/sessions/:sessionId/folders": plainWrite(async (context) => {
      // `check` is left out here: a DELETE that carries it still removes the folder, though a
      // value that isn't a boolean is refused in `changeIn`.
      const { change } = await changeIn(context);
      return { folders: await removeFolder(change) };
    }),
  };
}
