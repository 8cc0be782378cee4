/** What a member types with a prefix: a command of the setup, or a shell line. */
import { Failure } from "../http/failure.ts";
import type { Instances } from "../instances.ts";
import { modelNamed } from "../setup/providers.ts";
import { newId } from "../store/ids.ts";
import type { MessageStore } from "../store/messages.ts";
import type { Session, UserInfo } from "../store/types.ts";
import { beginAnswer, type PartKeeper } from "./answer-parts.ts";
import { describeFailure } from "./failures.ts";
import type { Prompt, Prompts } from "./prompts.ts";
import type { Runs } from "./runs.ts";

type Needs = {
  messages: MessageStore;
  instances: Instances;
  prompts: Prompts;
  runs: Runs;
  partsOf(directory: string): PartKeeper;
};

/** Puts the member's words where the template asks for them, or at its end. */
function fillTemplate(template: string, words: string) {
  const each = (words.match(/"[^"]*"|'[^']*'|\S+/g) ?? []).map((word) =>
    word.replace(/^(["'])(.*)\1$/s, "$2"),
  );
  const asksForWords = /\$ARGUMENTS|\$\d/.test(template);
  const filled = template.replace(/\$ARGUMENTS|\$(\d+)/g, (_, number?: string) =>
    number ? (each[Number(number) - 1] ?? "") : words,
  );
  return asksForWords || !words.trim() ? filled : `${filled}\n\n${words}`;
}

export function createCommands({ messages, instances, prompts, runs, partsOf }: Needs) {
  return {
    async runCommand(
      session: Session,
      name: string,
      words: string,
      prompt: Omit<Prompt, "system">,
    ) {
      const { commands } = await instances.of(session.directory).setup;
      const command = commands[name];
      if (!command) throw new Failure(404, "NotFoundError", `There is no command "${name}".`);
      const text = { type: "text" as const, text: fillTemplate(command.template, words) };
      return prompts.take(session, {
        parts: [text, ...prompt.parts],
        agent: prompt.agent ?? command.agent,
        model: prompt.model ?? modelNamed(command.model),
      });
    },

    /** Runs a line in the session's folder, where the model can read later what came of it. */
    async runShellLine(session: Session, line: string) {
      if (runs.isBusy(session.id)) throw new Failure(400, "BusyError", "The session is at work.");
      const { directory, id: sessionID } = session;
      const instance = instances.of(directory);
      const said = "<system-reminder>The member ran this shell line.</system-reminder>";
      const text = { type: "text" as const, text: said, synthetic: true };
      const user = await prompts.addMessage(session, { parts: [text] });
      const info = beginAnswer(user.info as UserInfo);
      messages.saveInfo(info);
      await runs.start(session, async ({ signal }) => {
        const { add, keep } = partsOf(directory);
        const callID = newId("call");
        const input = { command: line };
        const start = Date.now();
        const part = add(info, {
          type: "tool" as const,
          tool: "bash",
          callID,
          state: { status: "running" as const, input, time: { start } },
        });
        keep(part);
        const context = {
          sessionID,
          messageID: info.id,
          callID,
          agent: info.agent,
          directory,
          abort: signal,
          ask: async () => {}, // the member's own line needs no approval
          metadata() {},
        };
        try {
          const shell = (await instance.tools()).find(({ name }) => name === "bash");
          const result = await shell!.run(input, context);
          const time = { start, end: Date.now() };
          keep({ ...part, state: { status: "completed", input, ...result, time } });
          info.finish = "stop";
        } catch (error) {
          info.error = describeFailure(error, signal);
          const time = { start, end: Date.now() };
          const { message } = info.error.data;
          keep({ ...part, state: { status: "error", input, error: message, time } });
        } finally {
          info.time.completed = Date.now();
          messages.saveInfo(info);
        }
      });
      return messages.get(sessionID, info.id);
    },
  };
}
