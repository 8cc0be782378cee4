/** Runs the model's tool calls, through the plugins' hooks and the permission rules. */
import { z } from "zod";
import type { Undo } from "../changes/undo.ts";
import { messageOf } from "../http/failure.ts";
import { type Asks, RefusedError } from "../permissions/asks.ts";
import type { Rule } from "../permissions/rules.ts";
import type { PluginHost } from "../plugins/host.ts";
import type { AssistantInfo, Message } from "../store/types.ts";
import type { Tool, ToolContext } from "../tool.ts";
import { fitAnswer } from "../tools/long-answers.ts";
import { longAnswersFolder } from "../tools/own-folders.ts";
import { unlessAborted, withinMs } from "../waiting.ts";
import type { AskedCall, PartKeeper } from "./answer-parts.ts";

/** This many equal calls in a row count as a loop. */
const LOOP_LENGTH = 3;
/** How long a stop waits for a tool to clean up. */
const STOP_GRACE_MS = 700;

type Needs = { asks: Asks; undo: Undo; environment: NodeJS.ProcessEnv };
type Turn = {
  info: AssistantInfo;
  directory: string;
  plugins: PluginHost;
  tools: Tool[];
  /** As they are at the moment: the member may change them while the turn goes on. */
  rules(): Rule[];
  history: Message[];
  parts: PartKeeper;
  signal: AbortSignal;
};

export function createToolCalls({ asks, undo, environment }: Needs) {
  /** Returns whether the call was refused. What else goes wrong is for the model to read. */
  return async function runCall(call: AskedCall, turn: Turn): Promise<boolean> {
    const { part } = call;
    const { info, directory, plugins, parts, signal } = turn;
    const { sessionID, id: messageID } = info;
    const { callID, tool: name } = part;
    const names = { tool: name, sessionID, messageID, callID };
    const now = Date.now();
    const asker = { sessionID, messageID, callID, directory, rules: turn.rules, signal };

    const context: ToolContext = {
      sessionID,
      messageID,
      callID,
      directory,
      agent: info.agent,
      abort: signal,
      async ask(request) {
        const hadToWait = await asks.ask(asker, request);
        // The time spent waiting for the member doesn't count as the tool's.
        if (hadToWait && part.state.time) part.state.time.start = Date.now();
      },
      metadata({ title, metadata }) {
        // A stopped tool may go on reporting for a while.
        if (part.state.status !== "running") return;
        part.state.title = title ?? part.state.title;
        part.state.metadata = { ...part.state.metadata, ...metadata };
        parts.keep(part);
      },
    };

    async function carryOut() {
      signal.throwIfAborted();
      const tool = turn.tools.find((one) => one.name === name);
      if (!tool) throw new Error(`There is no tool "${name}". Use one that is offered.`);
      const given = readArguments(call.arguments, tool);
      part.state.input = given;
      const { args } = await plugins.trigger("tool.execute.before", names, { args: given });
      // A stop doesn't interrupt a plugin's hook, so check again before running the call.
      signal.throwIfAborted();
      part.state.input = args;
      if (isLoop(turn.history, name, args)) {
        await context.ask({ permission: "doom_loop", patterns: [name], always: [name] });
      }
      part.state.status = "running";
      part.state.time = { start: Date.now() };
      parts.keep(part);
      const result = await undo.noting(name, directory, messageID, () => tool.run(args, context));
      const answered = {
        text: result.output,
        metadata: { ...part.state.metadata, ...result.metadata },
      };
      const answer = await plugins.trigger("tool.execute.answer", { ...names, args }, answered);
      return {
        title: result.title,
        output: await fitAnswer(answer.text, longAnswersFolder(environment)),
        metadata: answer.metadata,
        attachments: result.attachments,
      };
    }

    const end = () => ({ start: part.state.time?.start ?? now, end: Date.now() });
    const work = carryOut();
    try {
      const result = await unlessAborted(signal, work);
      part.state = { ...part.state, status: "completed", ...result, time: end() };
      return false;
    } catch (error) {
      const ended = work.catch(() => {});
      if (signal.aborted) await withinMs(STOP_GRACE_MS, ended);
      const message = signal.aborted ? "The call was stopped." : messageOf(error);
      part.state = { ...part.state, status: "error", error: message, time: end() };
      return error instanceof RefusedError;
    } finally {
      parts.keep(part);
    }
  };
}

function readArguments(text: string, tool: Tool): Record<string, unknown> {
  let args: Record<string, unknown>;
  try {
    args = text.trim() ? JSON.parse(text) : {};
  } catch (error) {
    throw new Error(`The arguments are no JSON (${messageOf(error)}). Write them anew.`);
  }
  if (typeof args !== "object" || args === null || Array.isArray(args)) {
    throw new Error("The arguments must be a JSON object.");
  }
  if (tool.check) return tool.check(args);
  const fault = schemaOf(tool)?.safeParse(args).error;
  if (fault) throw new Error(`The arguments don't fit: ${z.prettifyError(fault)}`);
  return args;
}

const schemas = new WeakMap<object, z.ZodType | undefined>();

function schemaOf({ parameters }: Tool) {
  if (!schemas.has(parameters)) {
    let schema: z.ZodType | undefined;
    try {
      schema = z.fromJSONSchema(parameters);
    } catch {
      // A schema that can't be read here is left to the tool itself.
    }
    schemas.set(parameters, schema);
  }
  return schemas.get(parameters);
}

function isLoop(history: Message[], tool: string, args: object) {
  const sinceMember = history.slice(history.findLastIndex(({ info }) => info.role === "user"));
  const calls = sinceMember.flatMap(({ parts }) => parts.filter((part) => part.type === "tool"));
  const text = JSON.stringify(args);
  const latest = calls.slice(1 - LOOP_LENGTH);
  return (
    latest.length === LOOP_LENGTH - 1 &&
    latest.every((call) => call.tool === tool && JSON.stringify(call.state.input) === text)
  );
}
