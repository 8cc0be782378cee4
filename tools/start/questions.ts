// Passes on what the agent asks while it works, as the app's window does.
import { resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Terminal } from "./terminal.ts";
import type { Window } from "./window.ts";

/**
 * Also keeps the loop from spinning while no engine answers.
 */
const RETRY_MS = 500;

type Needs = { window: Window; terminal: Terminal };

/** Of the engine's events, those that ask something or end that. */
type EngineEvent =
  | { type: "permission.asked"; properties: Permission }
  | { type: "question.asked"; properties: Questions }
  | { type: "permission.replied" | "question.replied"; properties: { id: string } };
type Permission = {
  id: string;
  sessionID: string;
  permission: string;
  patterns: string[];
  /** Names the tool call that waits. */
  tool?: { messageID: string; callID: string };
};
type Questions = { id: string; questions: { question: string; options?: { label: string }[] }[] };
/**
 * `callID` is optional, so a part without one simply never matches the call that is looked for.
 */
type Part = { callID?: string; tool: string; state: { input: Record<string, string> } };

/** Goes on until the signal, also when the engine was started again. */
export async function passOnQuestions(needs: Needs, signal: AbortSignal) {
  // Both awaits swallow their errors, so an abort makes this function return and not reject.
  while (!signal.aborted) {
    // An engine that ends breaks off its events; the server's log tells why it ended.
    await followEngine(needs, signal).catch(() => {});
    // An abort cuts the pause short by rejecting it; the loop's condition then ends the loop.
    await pause(RETRY_MS, undefined, { signal }).catch(() => {});
  }
}

async function followEngine(needs: Needs, signal: AbortSignal) {
  // The open requests by id. The map belongs to one connection, so a new one starts without
  // leftovers.
  const waiting = new Map<string, AbortController>();
  try {
    const events = needs.window.follow<{ payload: EngineEvent }>("/opencode/global/event", signal);
    for await (const { payload } of events) {
      const { type, properties } = payload;
      if (type === "permission.replied" || type === "question.replied") {
        // Answered here or elsewhere, or the chat was stopped.
        waiting.get(properties.id)?.abort();
        waiting.delete(properties.id);
      } else if (type === "permission.asked" || type === "question.asked") {
        const over = new AbortController();
        waiting.set(properties.id, over);
        // Not awaited on purpose. While the terminal waits for a person, the loop has to read on,
        // or the event that says a request was answered elsewhere could not withdraw it.
        const passed =
          type === "permission.asked"
            ? passPermission(needs, properties, over.signal)
            : passQuestions(needs, properties, over.signal);
        passed.catch((error: Error) => {
          // Once `over` is aborted, a failure is just the withdrawn question. Any other is
          // printed, and the loop goes on with the next event.
          if (!over.signal.aborted) console.error(`The agent got no answer: ${error.message}`);
        });
      }
    }
  } finally {
    // When the events end or break off, no question may stay open at the terminal for an engine
    // that is no longer followed.
    for (const over of waiting.values()) over.abort();
  }
}

async function passPermission({ window, terminal }: Needs, asked: Permission, over: AbortSignal) {
  const wish = await readWish(window, asked);
  const answer = await terminal.ask(`The agent asks: may it ${wish}? [y/N]`, over);
  // Only "y" or "yes" grants, in either case. An empty line or "yep" rejects.
  const reply = /^y(es)?$/i.test(answer) ? "once" : "reject";
  await window.ask(`POST /opencode/permission/${asked.id}/reply`, { reply });
}

async function passQuestions({ window, terminal }: Needs, asked: Questions, over: AbortSignal) {
  // Kept in the order of the questions, and sent only when the last one is answered.
  const answers: string[] = [];
  for (const { question, options = [] } of asked.questions) {
    const choice = options.length > 0 ? ` (${options.map(({ label }) => label).join(", ")})` : "";
    const answer = await terminal.ask(`The agent asks: ${question}${choice}`, over);
    // One empty answer rejects the whole request, and the answers given before it are dropped.
    if (!answer) return void (await window.ask(`POST /opencode/question/${asked.id}/reject`, {}));
    answers.push(answer);
  }
  await window.ask(`POST /opencode/question/${asked.id}/reply`, { answers });
}

/**
 * A tool that isn't listed is called by its own name, as "read" is.
 */
const VERBS: Record<string, string> = {
  edit: "change",
  apply_patch: "change files in",
  glob: "search",
  grep: "search",
};

/** Such as "read /home/ada/diary.md". */
async function readWish(window: Window, { permission, patterns, sessionID, tool }: Permission) {
  const what = patterns.filter((pattern) => pattern !== "*").join(", ");
  // The pattern "*" says nothing to a person, so it is left out: `bash` with "*" gives "use bash",
  // with "ls" and "pwd" it gives "use bash for ls, pwd".
  const plain = `use ${permission}${what && ` for ${what}`}`;
  if (permission !== "external_directory" || !tool) return plain;

  // It names the folder; only the call names the file.
  const chat = `GET /opencode/session/${sessionID}`;
  // The session gives the directory that a relative file path starts from, and the message gives
  // the parts among which the waiting call is found.
  const [{ directory }, { parts }] = await Promise.all([
    window.ask<{ directory: string }>(chat),
    window.ask<{ parts: Part[] }>(`${chat}/message/${tool.messageID}`),
  ]);
  const call = parts.find(({ callID }) => callID === tool.callID);
  if (!call) return plain;
  const { filePath, command } = call.state.input;
  const folder = what.replace(/\/\*$/, "") || "/";
  if (command) return `run ${command} in ${folder}`;
  // From "/home/ada/garden", an `edit` of "../diary.md" reads "change /home/ada/diary.md". Without
  // a file path the folder stands in, as in "search /home/ada".
  return `${VERBS[call.tool] ?? call.tool} ${filePath ? resolve(directory, filePath) : folder}`;
}
