// The details of an error caused by the engine: the engine's state, as far as it is known, and what
// to do about it.
import { diskAdviceOn } from "@ombrelay/foundation/files/disk-full";
import type { ManagedEngineState } from "../config/server-config.ts";

const AFTER_SILENCE = {
  running: "Try again. When the engine still gives no answer, restart the app.",
  restarting: "The engine is being started again. Try again in a moment.",
  "gave-up":
    "The engine kept failing and isn't started again by itself. Choose Try again in the app.",
  unwatched: "Start the engine again, or this server if the engine came with it. Then try again.",
};

/** For a call that got no response. The engine's state is only known inside the desktop app. */
export const aboutSilence = (engine?: ManagedEngineState) => ({
  engine,
  advice: AFTER_SILENCE[engine ?? "unwatched"],
});

/** For a malformed response. */
export const ABOUT_GARBAGE = {
  advice: "Try again. When the engine keeps answering like this, reload it.",
};

/** For a response of status 500 or more. */
export function aboutEngineFailure(body: unknown) {
  const advice = diskAdviceOn(JSON.stringify(body));
  return advice ? { advice } : ABOUT_GARBAGE;
}
