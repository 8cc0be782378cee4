// Asks the person at the terminal, one question after another.
import { once } from "node:events";
import { clearScreenDown, createInterface, cursorTo, moveCursor } from "node:readline";
import { setTimeout as pause } from "node:timers/promises";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";

/** Long enough for what was typed before a question to arrive. */
const EARLIER_INPUT_MS = 50;

type Needs = {
  stdin: NodeJS.ReadableStream & { isTTY?: boolean };
  stdout: NodeJS.WritableStream & { isTTY?: boolean };
};

export type Terminal = ReturnType<typeof createTerminal>;

export function createTerminal({ stdin: input, stdout: output }: Needs) {
  const turns = createJobQueue();

  async function askNow(question: string, signal: AbortSignal) {
    // Whoever typed something earlier hadn't read the question: it goes unread.
    input.resume();
    await pause(EARLIER_INPUT_MS, undefined, { signal });

    const line = createInterface({ input, output, terminal: true, prompt: question });
    // While it reads, the terminal sends no signals. Ctrl-Z would stop this process alone.
    line.on("SIGINT", () => process.emit("SIGINT"));
    line.on("SIGTSTP", () => {});
    line.prompt();
    try {
      const entered = once(line, "line", { signal });
      const [answer] = await Promise.race([entered, once(line, "close")]);
      return String(answer ?? "").trim();
    } catch (error) {
      moveCursor(output, 0, -line.getCursorPos().rows);
      cursorTo(output, 0);
      clearScreenDown(output);
      throw error;
    } finally {
      line.close();
    }
  }

  return {
    /** Answers nothing where nobody can type. The signal takes the question back. */
    async ask(question: string, signal: AbortSignal): Promise<string> {
      const shown = question.replace(/[\p{Cc}\p{Cf}]/gu, escaped);
      if (input.isTTY && output.isTTY) return turns.run(() => askNow(`${shown} `, signal));
      output.write(`${shown} Refused: there is no terminal to answer at.\n`);
      return "";
    },
  };
}

/** What the agent wants to do may hold characters that would rewrite the question. */
const escaped = (character: string) => `\\u{${character.codePointAt(0)?.toString(16)}}`;
