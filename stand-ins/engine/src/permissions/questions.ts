/** Questions that a tool puts to the member while it runs. */
import type { Events } from "../events.ts";
import { Failure } from "../http/failure.ts";
import { newId } from "../store/ids.ts";
import type { ToolContext } from "../tool.ts";
import { unlessAborted } from "../waiting.ts";

/**
 * `answer` and `refuse` settle the promise that `ask` is awaiting, so a reply ends the tool's wait
 * from outside.
 */
type Waiting = {
  directory: string;
  event: { id: string; sessionID: string; questions: unknown[] };
  answer(value: unknown): void;
  refuse(error: Error): void;
};
export type Questions = ReturnType<typeof createQuestions>;

export function createQuestions(events: Events) {
  const waiting = new Map<string, Waiting>();

  // Looks the entry up without removing it; `ask` deletes it once its wait ends. A second reply
  // before then still finds it but changes nothing, because a promise settles once.
  function take(id: string) {
    const asked = waiting.get(id);
    if (!asked) throw new Failure(404, "NotFoundError", `No question ${id} is open.`);
    return asked;
  }

  return {
    async ask(questions: unknown[], context: ToolContext): Promise<unknown> {
      // A call that is already aborted stops here, before it leaves an entry or publishes an
      // event.
      context.abort.throwIfAborted();
      const { sessionID, messageID, callID, directory } = context;
      const event = { id: newId("que"), sessionID, questions, tool: { messageID, callID } };
      const answer = Promise.withResolvers<unknown>();
      const { resolve, reject } = answer;
      // Stored before the event goes out, so that a listener replying at once finds the id.
      waiting.set(event.id, { directory, event, answer: resolve, refuse: reject });
      events.publish(directory, "question.asked", event);
      try {
        return await unlessAborted(context.abort, answer.promise);
      } finally {
        // Runs after an answer, a dismissal or an abort alike, so the question leaves the list and
        // later replies get the 404.
        waiting.delete(event.id);
        events.publish(directory, "question.replied", { id: event.id, sessionID });
      }
    },
    reply: (id: string, answers: unknown) => take(id).answer(answers),
    reject: (id: string) => take(id).refuse(new Error("The user dismissed the question.")),
    list: (directory: string) =>
      [...waiting.values()].filter((one) => one.directory === directory).map(({ event }) => event),
  };
}
