// A workspace's inbox of attached files. New ones are stored in the agent area; those of older chats
// may still lie in an inbox inside the workspace's folder.
import { dirname, join, posix } from "node:path";
import { Readable } from "node:stream";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { isRefusedAccess } from "@ombrelay/foundation/files/refused-access";
import { removeEmptyFolders } from "@ombrelay/foundation/files/remove-entries";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import {
  ATTACHMENTS_DIR,
  DOCUMENT_COPIES_DIR,
  INBOX_DIR,
} from "../../agent/environment/scratch-and-inbox.ts";
import { requireApproval } from "../../core/changes/approvals.ts";
import { auditChange } from "../../core/changes/write-steps.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { ApiError } from "../../core/http/errors.ts";
import type { RouteContext } from "../../core/http/routing.ts";
import {
  assertParentUnmoved,
  invalidPath,
  makeFoldersAbove,
  resolveRealChildPath,
  resolveRealReadPath,
  strictRealPath,
} from "../../core/real-paths/real-paths.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import { inboxDirForWorkspace } from "../../core/workspaces/chat-folders.ts";
import { existingEntryAt } from "../files/file-state.ts";
import { fileResponse, openFile } from "../files/read-file.ts";
import { normalizeWorkspaceRelativePath } from "../files/relative-path.ts";
import { type FoundEntry, walkTree } from "../files/walk.ts";
import { makeInboxTextCopy, removeInboxFile } from "./inbox-text-copy.ts";
import { markFromInternet } from "./internet-mark.ts";
import { readUploadForm } from "./upload-form.ts";

/** The real path of each of an inbox's files must lie inside its `boundary`. */
type Inbox = { folder: string; boundary: string };

/** The newer one first. */
function inboxDirsOf({ path }: WorkspaceInfo): [Inbox, Inbox] {
  // The first inbox is its own boundary, while the older one is bounded by the workspace's folder.
  // The order matters: uploads go to the first, and the lookups below take the first hit, so
  // swapping the two would change where new files land and which of two files at the same path
  // wins.
  const folder = inboxDirForWorkspace(serverRoots().agent.inbox, path);
  return [
    { folder, boundary: folder },
    { folder: join(path, INBOX_DIR), boundary: path },
  ];
}

/**
 * Both ways can reject, and each caller decides what that means: an empty list, a fallback or an
 * error.
 */
const realFolderOf = ({ folder, boundary }: Inbox) =>
  folder === boundary ? strictRealPath(folder) : resolveRealChildPath(boundary, folder);

/**
 * Falls back to the unresolved path, so that an upload whose file is already stored still gets its
 * answer and a removal still goes on to delete the file.
 */
const attachmentsFolderOf = async (inbox: Inbox) =>
  join(await realFolderOf(inbox).catch(() => inbox.folder), ATTACHMENTS_DIR);

/**
 * The id is nothing but the relative path, so "a/b.txt" becomes "YS9iLnR4dA" and fits in one URL
 * segment. The same path in both inboxes gives the same id, which listAttachments uses to drop the
 * older one.
 */
const encodeInboxId = (path: string) => Buffer.from(path).toString("base64url");

function decodeInboxId(id: string): string {
  try {
    // Buffer.from skips characters outside the alphabet instead of throwing, so a malformed id
    // shows only in the path that it yields. What the normalizing refuses becomes a 400.
    return normalizeWorkspaceRelativePath(Buffer.from(id, "base64url").toString());
  } catch (cause) {
    throw new ApiError(400, "invalid_inbox_item", "Inbox item id is invalid", undefined, { cause });
  }
}

const itemNotFound = () => new ApiError(404, "inbox_item_not_found", "Inbox item not found");

/** Of a path in both inboxes only the newer one's is listed, which is the one that a download gets. */
export async function listAttachments(workspace: WorkspaceInfo) {
  const [newer = [], older = []] = await Promise.all(inboxDirsOf(workspace).map(listInbox));
  const listed = new Set(newer.map(({ id }) => id));
  return [...newer, ...older.filter(({ id }) => !listed.has(id))];
}

async function listInbox(inbox: Inbox) {
  // Refused access is passed on and fails the whole listing, so that it can't be mistaken for an
  // empty inbox. After other errors, such as a folder that can't be resolved, the inbox counts as
  // empty.
  const folder = await realFolderOf(inbox).catch((error) => {
    if (isRefusedAccess(error)) throw error;
  });
  if (!folder) return [];
  const files: FoundEntry[] = [];
  // The returned value says whether to go into a folder. The text copies are made by the server
  // and are not attachments, so their folder is left out.
  const closed = await walkTree(folder, (entry) => {
    if (entry.kind === "file") files.push(entry);
    return entry.path !== DOCUMENT_COPIES_DIR;
  });
  // A closed folder stands for the files in it: its download fails with what opens it.
  const items = await mapBounded([...files, ...closed], async ({ path, fullPath }) => {
    // A file that vanished since the walk is dropped. One that can't be examined stays listed with
    // zeros, which puts it last in the newest-first order.
    const entry = await existingEntryAt(fullPath).catch(() => ({ size: 0, mtimeMs: 0 }));
    const named = { id: encodeInboxId(path), path, name: posix.basename(path) };
    return entry ? [{ ...named, size: entry.size, updatedAt: entry.mtimeMs }] : [];
  });
  return items.flat().sort((a, b) => b.updatedAt - a.updatedAt);
}

export async function downloadAttachment(workspace: WorkspaceInfo, id: string) {
  const path = decodeInboxId(id);
  for (const { folder, boundary } of inboxDirsOf(workspace)) {
    // Without a file here the older inbox is tried, in the same order as in the listing. An error
    // ends the search instead.
    const file = await openFile(boundary, join(folder, path));
    const type = "application/octet-stream";
    if (file) return fileResponse(file, { path, type, disposition: "attachment" });
  }
  throw itemNotFound();
}

export async function uploadAttachment(
  context: RouteContext,
  workspace: WorkspaceInfo,
  maxBytes: number,
) {
  // The limit covers the whole form, not just the file in it. The bytes stay in memory while the
  // approval is awaited.
  const { file, path: formPath } = await readUploadForm(context.request, maxBytes);
  // The query's path wins over the form's, and a blank one counts as absent. The file's own name
  // is the last resort.
  const asked = nonBlank(context.url.searchParams.get("path")) ?? nonBlank(formPath);
  const path = normalizeWorkspaceRelativePath(asked ?? file.name);
  const [inbox] = inboxDirsOf(workspace);
  const target = await resolveRealChildPath(inbox.folder, path);
  // A file in the place of a text copies' folder would make every later copy fail.
  const isReserved = [ATTACHMENTS_DIR, DOCUMENT_COPIES_DIR].includes(path.toLowerCase());
  // The reserved names are refused even while their folders don't exist yet. A plain file at the
  // target passes and is replaced.
  if (isReserved || (await existingEntryAt(target))?.isDirectory()) {
    throw invalidPath("The inbox has a folder of that name. Rename the file and attach it again.");
  }
  const action = "workspace.inbox.upload";
  const approval = { action, summary: `Upload ${path} to inbox`, paths: [target] };
  // Must stay ahead of makeFoldersAbove, the first step that changes the disk.
  await requireApproval(context, { workspaceId: workspace.id, ...approval });

  await makeFoldersAbove(target);
  // Taken out of the form, so that the bytes are freed while the text copy is awaited.
  await replaceFile(target, Readable.from(file.chunks.splice(0)));
  const mark = await markFromInternet(target);
  // The upload stands without its mark. A platform that has no such mark, such as Linux, is not
  // reported.
  if (!mark.marked && mark.reason === "failed") {
    console.error(
      `[ombrelay-server] could not mark an attached file as from the internet: ${mark.message}`,
    );
    context.config.telemetry?.recordSpan("brivane.attachments.mark_failed", {
      failure: { type: "mark_failed" },
    });
  }
  const summary = `Uploaded ${path} to inbox`;
  await auditChange(context, workspace, { action, target, summary });

  const directory = await attachmentsFolderOf(inbox);
  // The kind of copy is chosen by this name and the MIME type, so the file's own name is preferred
  // to the path it was stored under.
  const job = { original: target, name: file.name || path, mime: file.mime, directory };
  const textCopy = await makeInboxTextCopy(job, context.config.textCopyWaitMs);
  // The size was counted while the form was parsed, so it still holds after the chunks were taken
  // out.
  return { ok: true, path, bytes: file.size, absolutePath: target, textCopy };
}

export async function removeAttachment(
  context: RouteContext,
  workspace: WorkspaceInfo,
  id: string,
) {
  const path = decodeInboxId(id);
  const { inbox, target } = await findStored(workspace, path);
  await requireApproval(context, {
    workspaceId: workspace.id,
    action: "workspace.inbox.delete",
    summary: `Remove ${path} from inbox`,
    paths: [target],
  });
  // The approval may have taken a while, so the folder is checked again right before the file is
  // deleted.
  await assertParentUnmoved(target);
  await removeInboxFile(target, await attachmentsFolderOf(inbox));
  // The window gives each attachment a folder of its own.
  await removeEmptyFolders(dirname(target), await realFolderOf(inbox));
  return { ok: true, path };
}

async function findStored(workspace: WorkspaceInfo, path: string) {
  for (const inbox of inboxDirsOf(workspace)) {
    const target = await resolveRealReadPath(inbox.boundary, join(inbox.folder, path));
    const entry = await existingEntryAt(target);
    if (entry?.isFile()) return { inbox, target };
    // A folder at this path in the newer inbox ends the search with a 404, so that the older
    // inbox's file of the same path isn't removed in its place.
    if (entry) break;
  }
  throw itemNotFound();
}
