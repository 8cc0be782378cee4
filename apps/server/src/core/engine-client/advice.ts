// What a refusal tells beside its sentence when an engine let a call down: how the engine does, as far
// as anybody here knows, and what to do.
import type { ManagedEngineState } from "../config/server-config.ts";

const AFTER_SILENCE = {
  running: "Try again. When the engine still gives no answer, restart the app.",
  restarting: "The engine is being started again. Try again in a moment.",
  "gave-up":
    "The engine kept failing and isn't started again by itself. Choose Try again in the app.",
  unwatched: "Start the engine again, or this server if the engine came with it. Then try again.",
};

/** For a call without an answer. Only the desktop watches its engine. */
export const aboutSilence = (engine?: ManagedEngineState) => ({
  engine,
  advice: AFTER_SILENCE[engine ?? "unwatched"],
});

/** For an answer that no sound engine gives. */
export const ABOUT_GARBAGE = {
  advice: "Try again. When the engine keeps answering like this, reload it.",
};
