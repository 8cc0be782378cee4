// Moves a chat from one project to another of the same engine.
import { realpath } from "node:fs/promises";
import { eventualRealPath } from "@ombrelay/foundation/files/look-up";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { ApiError } from "../http/errors.ts";
import { resolveWorkspaceOpencodeConnection } from "./addresses.ts";
import { askForSession, readWorkspaceSession } from "./chat-reads.ts";
import { buildSessionStatuses, type Session } from "./chats.ts";
import {
  createWorkspaceOpencodeClient,
  type EngineClient,
  unwrapOpencodeResult,
} from "./client.ts";
import { resolveOpencodeDirectory } from "./engine-folder.ts";

type Move = { sessionID: string; source: WorkspaceInfo; destination: WorkspaceInfo };

const conflict = (code: string, message: string, details?: unknown) =>
  new ApiError(409, code, message, details);

/**
 * Returns the chat as the destination has it. What the chat changed in its old folder stays there.
 */
export async function moveWorkspaceSession(
  config: ServerConfig,
  { sessionID, source, destination }: Move,
): Promise<Session> {
  // This comes first because the steps below look for the same chat through both projects'
  // connections, which works only if one engine serves both.
  if (!haveOneEngine(config, source, destination)) {
    const message = "Chats can only move between local projects on the same engine.";
    throw conflict("move_unavailable", message);
  }
  const client = createWorkspaceOpencodeClient(config, source);
  const chat = await askForSession(client, sessionID);
  const directory = resolveOpencodeDirectory(destination) ?? "";
  // The source may be gone: a chat follows its project to the folder's new place.
  const [from, at, to] = await Promise.all([
    eventualFolder(resolveOpencodeDirectory(source)),
    eventualFolder(chat.directory),
    realFolder(directory),
  ]);
  if (!to) {
    const message = "That project's folder can't be found. Put it back, then move the chat.";
    throw conflict("move_unavailable", message);
  }
  // Real paths are compared, so a folder reached through a link still matches. Without the test of
  // `from`, two unknown folders would count as equal and the chat would pass as the source's.
  if (!from || at !== from) {
    const message = "This chat does not belong to the source project.";
    throw new ApiError(404, "session_not_found", message);
  }
  // Every chat that the source's client reports on counts here, not just the one to be moved.
  await assertNobodyAtWork(client);
  // Within one project nothing is sent to the engine, and the chat is only read back and compared.
  if (source.id !== destination.id) {
    // Awaited before the engine is asked, so if it fails, the move isn't begun.
    await config.chatRecord?.willChange(directory);
    // The engine gets the destination as the workspace writes it, not its real path. `from` serves
    // only to explain a failure.
    await askToMove(client, sessionID, { from, to: directory });
  }

  const there = createWorkspaceOpencodeClient(config, destination);
  const moved = await readWorkspaceSession(there, sessionID);
  // The engine's answer to the move isn't taken as proof: the chat is read again through the
  // destination. Comparing real paths accepts either spelling, so with "/a" linked to "/b" the
  // engine may report both.
  if ((await realFolder(moved.directory)) === to) return moved;
  const message = "The engine has not confirmed the new project folder.";
  throw conflict("session_move_unconfirmed", message);
}

function haveOneEngine(config: ServerConfig, ...workspaces: [WorkspaceInfo, WorkspaceInfo]) {
  if (workspaces.some(({ workspaceType }) => workspaceType === "remote")) return false;
  const [one, other] = workspaces.map((workspace) =>
    resolveWorkspaceOpencodeConnection(config, workspace),
  );
  // The same address with other credentials doesn't count as the same engine.
  return one?.baseUrl === other?.baseUrl && one?.authHeader === other?.authHeader;
}

/** None for a folder that isn't there. */
const realFolder = async (folder: string | null | undefined) =>
  folder ? realpath(folder).catch(() => undefined) : undefined;

/** Of a folder that is gone, the path that it had. */
const eventualFolder = async (folder: string | null | undefined) =>
  folder ? eventualRealPath(folder) : undefined;

async function assertNobodyAtWork(client: EngineClient) {
  const statuses = unwrapOpencodeResult(await client.session.status(), "/session/status");
  // Passes also when no statuses are reported, as `every` is true of an empty list.
  if (Object.values(buildSessionStatuses(statuses)).every(({ type }) => type === "idle")) return;
  const message = "Wait until the project's agents have finished before moving a chat.";
  const advice = "One of them may be waiting for your answer in another chat.";
  throw conflict("session_busy", message, { advice });
}

/**
 * Returns only if the engine reported no error; the refusals it explains become conflicts with the
 * engine's own message in `reason`.
 */
async function askToMove(
  client: EngineClient,
  sessionID: string,
  { from, to }: { from: string; to: string },
) {
  const result = await client.session.move({ sessionID, destination: { directory: to } });
  if (result.error === undefined) return;
  if (!result.response) unwrapOpencodeResult(result, "/experimental/session/move");
  const reason = engineErrorMessage(result.error);
  // Recognised by the engine's wording alone. Should that change, the refusal falls through to the
  // general failure below.
  if (reason?.includes("belongs to another project")) {
    const message =
      "This chat cannot move there: one of the two folders is a Git repository with its own history.";
    throw conflict("session_move_other_project", message, { reason });
  }
  // The old folder is looked up only after a failure, to choose the message; the error code is the
  // same either way.
  const failure = (await realFolder(from))
    ? "The engine could not move this chat."
    : "The chat's folder can't be found. Put it back, then move the chat.";
  throw conflict("session_move_failed", failure, { reason });
}

/** The message of an engine's error, which is either in `data` or at the top level. */
function engineErrorMessage(error: unknown): string | null {
  if (!isRecord(error)) return null;
  const { data, message } = error;
  // Once `data` is a record, the top-level message is ignored: { data: {}, message: "x" } gives
  // null.
  const text = isRecord(data) ? data["message"] : message;
  return typeof text === "string" ? text : null;
}
