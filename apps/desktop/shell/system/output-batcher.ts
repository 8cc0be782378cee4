import { steadyNow } from "@ombrelay/foundation/values/steady-clock";

const BATCH_MS = 8;
const MAX_BATCH_CHARACTERS = 256 * 1024;

/**
 * Joins a terminal's output into few messages. A busy program writes tens of thousands of small
 * pieces, and one message for each would flood the page. A piece that follows a pause is sent at
 * once, so the echo of a key is never delayed.
 */
export function createOutputBatcher(send: (text: string) => void) {
  let waiting = "";
  let timer: NodeJS.Timeout | undefined;

  function flush() {
    const text = waiting;
    waiting = "";
    if (text) send(text);
  }

  function sendAndHold() {
    timer = waiting ? setTimeout(sendAndHold, BATCH_MS) : undefined;
    flush();
  }

  return {
    add(text: string): void {
      waiting += text;
      if (!timer) sendAndHold();
      else if (waiting.length >= MAX_BATCH_CHARACTERS) flush();
    },
    /** Sends what still waits. */
    end(): void {
      clearTimeout(timer);
      timer = undefined;
      flush();
    },
  };
}

/** A line takes the page as long as this many characters: "yes" keeps it far busier than a log. */
const CHARACTERS_A_LINE = 12;
/** How many characters a page draws in a millisecond, also on a busy computer. */
const DRAWN_A_MS = 2_500;
/** How many may wait for the page, so that a million lines still come at full speed. */
const MOST_UNDRAWN = 24_000_000;

/**
 * Holds a program up that prints faster than the page draws. The page would otherwise be busy with its
 * output alone, and take no key, not even the Ctrl+C that ends the program.
 */
export function createOutputPace(terminal: { pause(): void; resume(): void }) {
  let undrawn = 0;
  let countedAt = steadyNow();
  let timer: NodeJS.Timeout | undefined;

  return {
    count(text: string): void {
      const now = steadyNow();
      undrawn = Math.max(0, undrawn - (now - countedAt) * DRAWN_A_MS) + workOf(text);
      countedAt = now;
      if (timer || undrawn <= MOST_UNDRAWN) return;
      terminal.pause();
      const goOn = () => {
        timer = undefined;
        terminal.resume();
      };
      timer = setTimeout(goOn, (undrawn - MOST_UNDRAWN) / DRAWN_A_MS);
    },
    end: () => clearTimeout(timer),
  };
}

/** In characters. Only the first lines are counted: all those of a flood would hold the main thread up. */
function workOf(text: string): number {
  const start = text.slice(0, 1000);
  const lines = start.split("\n").length - 1;
  return text.length * (1 + (lines * CHARACTERS_A_LINE) / (start.length || 1));
}
