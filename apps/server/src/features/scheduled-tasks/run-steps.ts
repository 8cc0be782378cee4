// What a run does, one step after the other, until its chat has ended.
import { basename } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { isReachableFolder } from "@ombrelay/foundation/files/reachable-folder";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ScheduledRun, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import type { EngineClient } from "../../core/engine-client/client.ts";
import { runsHarness } from "../../engine/configuration/file.ts";
import { chatOutcome } from "./chat-outcome.ts";
import { type EventWatch, watchChats } from "./event-watch.ts";
import { GRACE_MS, logFailure, type RunSpan, type TaskContext } from "./needs.ts";
import {
  ENGINE_NOT_READY,
  ENGINE_STOPPED,
  FOLDER_REMOVED,
  failed,
  failureMessage,
  type RunOutcome,
  SIGN_IN_MESSAGE,
  tookTooLong,
} from "./outcome.ts";
import type { RunChats } from "./run-chat.ts";
import { runAllowancesOf, runRules } from "./run-rules.ts";
import type { RunTokens } from "./run-tokens.ts";

/** For an engine that accepts connections before it can respond. */
const HEALTH_WAIT_MS = 10_000;
const FIRST_PAUSE_MS = 50;
const LONGEST_PAUSE_MS = 2000;
const ABORT_WAIT_MS = 5000;

type Work = {
  task: ScheduledTask;
  run: ScheduledRun;
  /** Aborted when the run has ended otherwise. */
  signal: AbortSignal;
  span: RunSpan | undefined;
  onBegun(): void;
};

export function createRunSteps(context: TaskContext, chats: RunChats, tokens: RunTokens) {
  const { config, store, clock, hooks, telemetry, permissions, connect } = context;

  /** Whether the member has written in the run's chat, which is theirs since. */
  const isContinued = ({ workspaceId, sessionId }: ScheduledRun) =>
    !store.runChatsIn(workspaceId ?? "").has(sessionId ?? "");

  /** With null for a token, the run's first capability call asks for one again. */
  const renewMcpToken = async (workspaceId: string, task: ScheduledTask) =>
    hooks?.renewMcpToken?.({ workspaceId, allowances: runAllowancesOf(task) }).catch((error) => {
      logFailure("renew the MCP token", error);
      return { ok: true, unattendedToken: null } as const;
    });

  async function listen(workspaceId: string, signal: AbortSignal): Promise<EventWatch> {
    for (let pause = FIRST_PAUSE_MS; ; pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
      const client = await connect(workspaceId);
      const { data } = await client.global.health(AbortSignal.timeout(HEALTH_WAIT_MS));
      signal.throwIfAborted();
      if (data) {
        const workspace = await context.resolveWorkspace(config, workspaceId);
        await context.getReadyForRun?.(workspace);
        const watch = await watchChats({ connect: () => connect(workspaceId), stopped: signal });
        if (watch) return watch;
      }
      await wait(pause, undefined, { signal, ref: false });
    }
  }

  async function makeChat({ task, run, signal, span }: Work, client: EngineClient) {
    const model = await chats.modelFor(task);
    signal.throwIfAborted();
    const sessionID = await chats.create(client, task);
    Object.assign(run, { model, sessionId: sessionID });
    // Stored at once: the windows hear of the new chat, and take it for the member's until then.
    store.attachChat(run);
    signal.throwIfAborted();
    permissions.beginRun(sessionID, runRules(task));
    span?.attach(sessionID);
    return { sessionID, model };
  }

  /** A chat that the member has continued goes on. */
  async function stopChat(run: ScheduledRun): Promise<void> {
    const { workspaceId, sessionId: sessionID } = run;
    if (!workspaceId || !sessionID || isContinued(run)) return;
    const stopping = connect(workspaceId).then((client) => client.session.abort({ sessionID }));
    await firstOf(stopping, { ms: ABORT_WAIT_MS }).catch((error) =>
      logFailure("stop a run's chat", error),
    );
  }

  return {
    async carryOut(work: Work): Promise<RunOutcome> {
      const { task, run, signal } = work;
      // Not resolved yet, which could create files in a folder that was deleted.
      const workspace = chats.workspaceOf(task);
      if (!workspace) return FOLDER_REMOVED;
      const { id: workspaceId, name, path, workspaceType } = workspace;
      if (workspaceType !== "remote" && !(await isReachableFolder(path)))
        return failed("folder_missing", name || basename(path));

      // The window asks for these settings from time to time, but not while the computer sleeps.
      const reading = context.readOrganisationSettings?.();
      const renewal = await renewMcpToken(workspaceId, task);
      if (renewal?.ok === false) return failed(renewal.reason, SIGN_IN_MESSAGE);
      await reading;
      signal.throwIfAborted();
      const watch = await listen(workspaceId, signal);
      try {
        // The computer may have slept meanwhile.
        if (clock() - run.startedAt >= GRACE_MS) return ENGINE_NOT_READY;
        const { sessionID, model } = await makeChat(work, watch.client());
        const token = renewal?.unattendedToken;
        const allowances = runAllowancesOf(task);
        if (token !== undefined) tokens.keep(sessionID, { token, workspaceId, allowances });
        await chats.markRunChat(workspaceId, sessionID, true);
        const system = await chats.systemText();
        signal.throwIfAborted();

        const outcome = chatOutcome(watch, sessionID, {
          isAnswered: permissions.answerIfDecided,
          isContinued: () => isContinued(run),
          observe: telemetry?.observe,
          hasPlugins: !runsHarness(config),
        }).catch(() => ENGINE_STOPPED);
        const parts = [{ type: "text" as const, text: task.prompt }];
        const prompt = { sessionID, parts, model, system };
        const { error } = await watch.client().session.promptAsync(prompt);
        if (error !== undefined) {
          // The engine may have taken it all the same, when the connection broke.
          await stopChat(run);
          return failed("model_error", failureMessage(error));
        }
        work.onBegun();
        return await outcome;
      } finally {
        watch.close();
      }
    },

    stopChat,

    /** How a run ends that took too long. The engine knows whether the model kept it waiting. */
    async lateOutcome({ workspaceId, sessionId }: ScheduledRun): Promise<RunOutcome> {
      if (!workspaceId || !sessionId) return ENGINE_NOT_READY;
      const asked = connect(workspaceId).then((client) => client.session.status());
      const statuses = await firstOf(asked, { ms: ABORT_WAIT_MS }).catch(() => undefined);
      return tookTooLong(fieldsOf(statuses?.data)[sessionId]);
    },
  };
}
