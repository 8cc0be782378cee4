// A workspace's files for the window: one by its path, or many through a file session.
import { Readable } from "node:stream";
import { ownTurn } from "@ombrelay/foundation/async/own-turn";
import { plainWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { createResponse } from "../core/http/answers.ts";
import { scopeRank } from "../core/http/authentication.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import { readBatch, writeBatch } from "../features/files/batches.ts";
import { parseCatalogQuery, readCatalogPage, wholeNumberIn } from "../features/files/catalog.ts";
import { applyOperations } from "../features/files/operations.ts";
import { pathNamedIn } from "../features/files/relative-path.ts";
import {
  createFileSessionStore,
  parseFileSessionTtlMs,
  serializeFileSession,
} from "../features/files/session-store.ts";
import {
  readText,
  saveBytes,
  saveText,
  statEntry,
  streamBytes,
} from "../features/files/single-file.ts";
import type { Writer } from "../features/files/write-file.ts";
import type { WorkspaceOf } from "./needs.ts";
import { assertFolder, assertFolderAnswers } from "./project-folder.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig; workspaceOf: WorkspaceOf };

/**
 * Made anew for each failure, so that every error has its own stack.
 */
const sessionNotFound = () => new ApiError(404, "file_session_not_found", "File session not found");

export function createFileRoutes({ config, workspaceOf }: Needs): RouteHandlers {
  // The handlers share this one store: it holds the sessions, serves as the log that writers get,
  // and gives the cursors and events of each workspace.
  const store = createFileSessionStore();

  // Every session route except the one that opens a session goes through here. An unknown session
  // is answered before a foreign token, and that before a missing workspace.
  function resolveFileSession({ params, actor }: RouteContext) {
    const session = store.get(params["sessionId"] ?? "");
    if (!session) throw sessionNotFound();
    // A caller without a token hash is refused outright, before any comparison with the session's
    // own.
    if (!actor?.tokenHash || actor.tokenHash !== session.actorTokenHash) {
      throw new ApiError(403, "forbidden", "File session does not belong to this token");
    }
    // Looked up for each request, so a session whose workspace has left the config ends in a 404
    // instead of using the root it was opened with.
    const workspace = config.workspaces.find(({ id }) => id === session.workspaceId);
    if (workspace) return { session, workspace };
    throw new ApiError(404, "workspace_not_found", "Workspace not found for this file session");
  }

  // Both kinds of write get their writer here, so neither reaches its save when the folder check
  // fails.
  async function writerFor(
    { actor, approvals, request }: RouteContext,
    workspace: WorkspaceInfo,
  ): Promise<Writer> {
    // Making the folder anew would hide that it was moved, or that its drive is unplugged.
    await assertFolder(workspace.path);
    return { actor, approvals, request, config, workspace, log: store };
  }

  // Builds the handler for a list of changes, where `field` names the list in the body. Session,
  // right to write and folder are checked before the body is read. The list is handed on as
  // `unknown`, so `apply` has to check its shape.
  const sessionWrite = (field: string, apply: (writer: Writer, list: unknown) => Promise<object>) =>
    plainWrite(async (context) => {
      const { session, workspace } = resolveFileSession(context);
      if (!session.canWrite) throw new ApiError(403, "forbidden", "File session is read-only");
      const writer = await writerFor(context, workspace);
      const items = await apply(writer, (await context.readBody())[field]);
      // Read after the changes are applied, so that the cursor isn't one from before this batch.
      return { items, cursor: store.cursorOf(workspace.id) };
    });

  // The arguments are evaluated in order: the workspace is found and its folder checked before the
  // body is read. A save into a folder that is gone therefore answers `folder_not_found`, whatever
  // the body holds.
  const singleWrite = (save: typeof saveText) =>
    plainWrite(async (context) =>
      save(await writerFor(context, await workspaceOf(context)), await context.readBody()),
    );

  /** The workspace's folder, and the path that the query names in it. */
  async function namedFile(context: RouteContext): Promise<[root: string, path: string]> {
    const { path: root } = await workspaceOf(context);
    // Without a `path` in the query this passes null, and `pathNamedIn` has to deal with it. It
    // gets the root as well as the name.
    return [root, await pathNamedIn(root, context.url.searchParams.get("path"))];
  }

  return {
    "POST /workspace/:id/files/sessions": async (context) => {
      const workspace = await workspaceOf(context);
      const { ttlSeconds, write } = await readJsonObjectBody(context.request);
      const { tokenHash = "", scope = "viewer" } = context.actor ?? {};
      // The server's read-only setting outranks any scope. A caller may only narrow the right:
      // `write: false` gives a collaborator a read-only session, leaving it out counts as yes, and
      // `write: true` gives nothing to a scope ranked below collaborator.
      const mayWrite = !config.readOnly && scopeRank(scope) >= scopeRank("collaborator");
      const session = store.create({
        workspaceId: workspace.id,
        workspaceRoot: workspace.path,
        actorTokenHash: tokenHash,
        actorScope: scope,
        canWrite: mayWrite && write !== false,
        ttlMs: parseFileSessionTtlMs(ttlSeconds),
      });
      return jsonResponse({ session: serializeFileSession(session) });
    },

    "POST /files/sessions/:sessionId/renew": async (context) => {
      const ttlMs = parseFileSessionTtlMs(
        (await readJsonObjectBody(context.request))["ttlSeconds"],
      );
      // The session is resolved first, so that only the token it belongs to can renew it. The
      // store may still return nothing, which is answered like an unknown session.
      const session = store.renew(resolveFileSession(context).session.id, ttlMs);
      if (!session) throw sessionNotFound();
      return jsonResponse({ session: serializeFileSession(session) });
    },

    "DELETE /files/sessions/:sessionId": (context) => {
      // Closing goes through the same check, so another token can't end the session.
      store.close(resolveFileSession(context).session.id);
      return jsonResponse({ ok: true });
    },

    "GET /files/sessions/:sessionId/catalog/snapshot": async (context) => {
      const { session, workspace } = resolveFileSession(context);
      // Comes before the catalog is read, so a folder that fails this check gives an error and not
      // a page.
      await assertFolderAnswers(workspace.path);
      const query = await parseCatalogQuery(workspace.path, context.url.searchParams);
      const page = await readCatalogPage(workspace.path, query);
      const ids = { sessionId: session.id, workspaceId: workspace.id };
      const cursor = store.cursorOf(workspace.id);
      return jsonResponse({ ...ids, generatedAt: Date.now(), cursor, ...page });
    },

    "GET /files/sessions/:sessionId/catalog/events": (context) => {
      const { workspace } = resolveFileSession(context);
      const since = wholeNumberIn(context.url.searchParams, "since");
      // Events are kept by workspace, not by session, so sessions on the same workspace draw on
      // one list.
      return jsonResponse(store.listWorkspaceEvents(workspace.id, since));
    },

    "POST /files/sessions/:sessionId/read-batch": async (context) => {
      const { workspace } = resolveFileSession(context);
      const { paths } = await readJsonObjectBody(context.request);
      await assertFolderAnswers(workspace.path);
      // The files have all been read by now. Only turning them into JSON is spread out.
      return itemsInPieces(await readBatch(workspace.path, paths));
    },
    "POST /files/sessions/:sessionId/write-batch": sessionWrite("writes", writeBatch),
    "POST /files/sessions/:sessionId/ops": sessionWrite("operations", applyOperations),

    "GET /workspace/:id/files/content": async (context) =>
      jsonResponse(await readText(...(await namedFile(context)))),
    "GET /workspace/:id/files/stat": async (context) =>
      jsonResponse(await statEntry(...(await namedFile(context)))),
    "GET /workspace/:id/files/raw": async (context) => streamBytes(...(await namedFile(context))),
    "POST /workspace/:id/files/raw": singleWrite(saveBytes),
    "POST /workspace/:id/files/content": singleWrite(saveText),
  };
}

/** Each file is a piece of its own: as one text, many large ones would hold up the whole app. */
function itemsInPieces(items: readonly object[]) {
  // Writes the JSON around the items by hand: two items give {"items":[a,b]}, and none give
  // {"items":[]}.
  async function* pieces() {
    yield '{"items":[';
    for (const [at, item] of items.entries()) {
      // Waits before each item is turned into text, so that other work gets in between two large
      // files.
      await ownTurn();
      // The index 0 counts as false, so the first item gets no comma before it.
      yield (at ? "," : "") + JSON.stringify(item);
    }
    yield "]}";
  }
  // `Readable.from` is in object mode by default, where the buffer counts pieces. Without it the
  // buffer counts bytes, so a slow reader holds back the making of further large pieces.
  const content = Readable.from(pieces(), { objectMode: false });
  return createResponse({ headers: { "Content-Type": "application/json" }, content });
}
