/** What a terminal has printed, for those who follow it now and those who come later. */
import type { WebSocket } from "ws";

const KEPT_CHARACTERS = 1_000_000;
/** A reader this far behind is disconnected. It can reconnect with its cursor. */
const MAX_BEHIND_BYTES = 8_000_000;

export function createScreen() {
  const readers = new Set<WebSocket>();
  let text = "";
  /** How many characters came before those kept. */
  let dropped = 0;

  return {
    add(piece: string) {
      text += piece;
      if (text.length > KEPT_CHARACTERS * 2) {
        dropped += text.length - KEPT_CHARACTERS;
        text = text.slice(-KEPT_CHARACTERS);
      }
      for (const reader of readers) {
        if (reader.bufferedAmount > MAX_BEHIND_BYTES) reader.terminate();
        else reader.send(piece);
      }
    },
    follow(reader: WebSocket, cursor: number) {
      const missed = text.slice(Math.max(0, cursor - dropped));
      if (missed) reader.send(missed);
      readers.add(reader);
      reader.once("close", () => readers.delete(reader));
      reader.on("error", () => {}); // "close" follows
    },
    close() {
      for (const reader of readers) reader.close(1000, "The terminal has ended.");
    },
  };
}
