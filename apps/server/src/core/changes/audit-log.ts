// Who changed what in a workspace: an append-only file with one line for each change, read from its
// end.
import { mkdir, open } from "node:fs/promises";
import { dirname, join } from "node:path";
import { exists } from "@ombrelay/foundation/files/look-up";
import { lookPatiently } from "@ombrelay/foundation/files/patient-looks";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fileNameForWorkspaceId } from "@ombrelay/foundation/workspaces/ids";
import { isProject, type WorkspaceInfo } from "../config/workspace-info.ts";
import type { Actor } from "../http/actor.ts";

const NEWLINE = 0x0a;

export type AuditEntry = {
  id: string;
  workspaceId: string;
  actor: Actor | { type: "host" | "remote" };
  /** Dotted lower-case words, such as "plugins.add". */
  action: string;
  /** A path, an engine's address or the word "workspace". */
  target: string;
  /** One English sentence for people. */
  summary: string;
  timestamp: number;
};

export const auditLogPath = (workspaceId: string): string =>
  join(serverRoots().server.auditDir, `${fileNameForWorkspaceId(workspaceId)}.jsonl`);

/** Where older versions kept a workspace's log: inside its folder. */
export const legacyAuditLogPath = (workspaceRoot: string): string =>
  join(workspaceRoot, serverRoots().server.legacyAuditRelative);

/** Appends the entry; one without a workspace id goes to the older log in the folder. */
export async function recordAudit(workspaceRoot: string, entry: AuditEntry): Promise<void> {
  const id = entry.workspaceId.trim();
  const path = id ? auditLogPath(id) : legacyAuditLogPath(workspaceRoot);
  await mkdir(dirname(path), { recursive: true });
  await using file = await open(path, "a+");
  const { size } = await file.stat();
  const [last = NEWLINE] =
    size > 0 ? (await file.read(Buffer.alloc(1), { position: size - 1 })).buffer : [];
  // A crash or a full disk may have cut off the line before; this one must not become part of it.
  await file.appendFile(`${last === NEWLINE ? "" : "\n"}${JSON.stringify(entry)}\n`);
}

type Audited = Pick<WorkspaceInfo, "id" | "path" | "workspaceType">;

/** The workspace's newest changes, the newest first. */
export async function readAuditEntries(workspace: Audited, limit = 50): Promise<AuditEntry[]> {
  const path = await existingLogOf(workspace);
  const lines = path ? await readTailLines(path, Math.max(1, limit)) : [];
  // A line that a crash cut off is skipped.
  return lines.reverse().flatMap((line) => (jsonIn(line) as AuditEntry | undefined) ?? []);
}

export async function readLastAudit(workspace: Audited): Promise<AuditEntry | undefined> {
  return (await readAuditEntries(workspace, 1))[0];
}

async function existingLogOf(workspace: Audited): Promise<string | undefined> {
  const own = auditLogPath(workspace.id.trim());
  if (await exists(own)) return own;
  // A remote workspace's folder is another machine's.
  if (!isProject(workspace)) return undefined;
  const older = legacyAuditLogPath(workspace.path);
  const isThere = await lookPatiently(workspace.path, () => exists(older)).catch(() => false);
  return isThere ? older : undefined;
}

/** The file's last lines that aren't empty, read from its end a chunk at a time. */
export async function readTailLines(
  path: string,
  count: number,
  { chunkBytes = 64 * 1024 } = {},
): Promise<string[]> {
  const file = await open(path);
  try {
    let start = (await file.stat()).size;
    let newlines = 0;
    const chunks: Buffer[] = [];
    // Read one more newline than lines wanted, since the first line may be partial.
    while (start > 0 && newlines <= count) {
      const length = Math.min(chunkBytes, start);
      start -= length;
      const chunk = Buffer.alloc(length);
      await file.read(chunk, 0, length, start);
      newlines += chunk.filter((byte) => byte === NEWLINE).length;
      chunks.unshift(chunk);
    }
    // Decoded only now, since a chunk may begin in the middle of a character.
    const lines = Buffer.concat(chunks).toString("utf8").split("\n");
    return lines
      .slice(start > 0 ? 1 : 0)
      .filter(Boolean)
      .slice(-count);
  } finally {
    await file.close();
  }
}
