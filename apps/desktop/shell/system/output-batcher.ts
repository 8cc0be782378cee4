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
