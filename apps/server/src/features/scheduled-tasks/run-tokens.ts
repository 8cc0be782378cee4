// A run's capability calls go to the rail with the run's own token, which says that nobody is there
// to ask and what the task allows. The member's own chats must never get it.
import { setTimeout as wait } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { EXECUTE_CAPABILITY_PERMISSION } from "@ombrelay/types/capabilities";
import type { RunAllowances } from "@ombrelay/types/scheduled-tasks";
import { findChatUpwards } from "../../core/engine-client/chat-ancestors.ts";
import { chatMessages } from "../../core/engine-client/chat-messages.ts";
import type { EngineClient } from "../../core/engine-client/client.ts";
import { ApiError } from "../../core/http/errors.ts";
import { logFailure, type TaskContext } from "./needs.ts";

/** A token lasts fifteen minutes. */
const TOKEN_MINTED_AGAIN_AFTER_MS = 10 * 60_000;
const PENDING_CHECKS = 3;
const PENDING_WAIT_MS = 150;

export type RelayedCall = {
  sessionID: string;
  messageID: string;
  callID: string;
  name: string;
  body: object;
};

/** `refused` is the token that the rail no longer takes, in place of which another is minted. */
export type UnattendedToken = (call: RelayedCall, refused?: string) => Promise<string | undefined>;

export type RunToken = {
  /** Null when none could be minted yet. */
  token: string | null;
  mintedAt: number;
  allowances: RunAllowances;
  workspaceId: string;
};

export type RunTokens = ReturnType<typeof createRunTokens>;

export function createRunTokens({
  clock,
  hooks,
  connect,
}: Pick<TaskContext, "clock" | "hooks" | "connect">) {
  const byChat = new Map<string, RunToken>();

  async function tokenOf(entry: RunToken, refused?: string): Promise<string> {
    const age = clock() - entry.mintedAt;
    // Below zero the clock was set back, and the age is unknown.
    const isOld = age < 0 || age >= TOKEN_MINTED_AGAIN_AFTER_MS;
    const isUsable = entry.token !== null && entry.token !== refused;
    if (hooks?.mintUnattendedToken && (isOld || !isUsable)) {
      try {
        entry.token = await hooks.mintUnattendedToken(entry.allowances);
        entry.mintedAt = clock();
      } catch (error) {
        // The old token may be good for a while yet.
        logFailure("mint the run's token again", error);
      }
    }
    if (entry.token !== null) return entry.token;
    const message =
      "This scheduled run could not get its access to the organisation's connections, so the call was not sent. Try again.";
    throw new ApiError(503, "run_token_missing", message);
  }

  /** The token of the workspace's run that made the call, or why there is none. */
  async function runOfCall(workspaceId: string, runs: Map<string, RunToken>, call: RelayedCall) {
    const client = await connect(workspaceId).catch((error) =>
      logFailure("reach the folder of a going run", error),
    );
    if (!client) return "unknown";
    try {
      // Anything that holds the engine's token could name a run's chat, so ask the engine.
      if (!(await engineHasRunning(client, call))) return undefined;
      const isRunChat = (chat: string) => runs.get(chat)?.workspaceId === workspaceId;
      const chat = await findChatUpwards(client, call.sessionID, isRunChat);
      return chat === undefined ? undefined : runs.get(chat);
    } catch (error) {
      logFailure("tell which run a capability call is from", error);
      return "unknown";
    }
  }

  return {
    keep(chat: string, entry: Omit<RunToken, "mintedAt">) {
      byChat.set(chat, { ...entry, mintedAt: clock() });
    },
    drop: (chat: string) => void byChat.delete(chat),

    /** Undefined for a call of the member's own. Throws when it can't be told whose the call is. */
    async unattendedToken(call: RelayedCall, refused?: string): Promise<string | undefined> {
      // A copy, so that the call of a run that ends meanwhile isn't taken for the member's.
      const runs = new Map(byChat);
      let isUnknown = false;
      for (const workspaceId of new Set(runs.values().map((run) => run.workspaceId))) {
        const found = await runOfCall(workspaceId, runs, call);
        if (found === "unknown") isUnknown = true;
        else if (found) return tokenOf(found, refused);
      }
      if (!isUnknown) return undefined;
      const message =
        "Could not tell whether this call belongs to a scheduled run, so it was not sent. Try again.";
      throw new ApiError(503, "run_unknown", message);
    },
  };
}

/** Whether the engine runs this very call. Throws when it gives no clear answer. */
async function engineHasRunning(client: EngineClient, call: RelayedCall): Promise<boolean> {
  for (let check = 0; check < PENDING_CHECKS; check += 1) {
    const { data, response } = await client.session.message(call);
    if (response?.status === 404 || response?.status === 400) return false;
    const [message] = chatMessages([data]);
    if (!message) throw new Error(`the engine did not give message ${call.messageID}`);
    const part = message.parts.find(
      ({ type, callID }) => type === "tool" && callID === call.callID,
    );
    if (part?.["tool"] !== EXECUTE_CAPABILITY_PERMISSION) return false;
    const { status, input } = fieldsOf(part["state"]);
    if (status !== "pending") {
      const { name, body } = fieldsOf(input);
      return status === "running" && name === call.name && isDeepStrictEqual(body ?? {}, call.body);
    }
    await wait(PENDING_WAIT_MS);
  }
  return false;
}
