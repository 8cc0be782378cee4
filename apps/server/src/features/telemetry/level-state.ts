// The telemetry level in force, from the organisation's ceiling and the member's own choice.

import { messageOf } from "@ombrelay/foundation/values/errors";
import { lowerLevel, NEW_INSTALL_LEVEL, type TelemetryLevel } from "@ombrelay/telemetry";
import type { StoredTelemetry } from "../../core/state/app-rows.ts";

type LevelNeeds = {
  /** Not awaited: the state doesn't depend on it. */
  save(record: StoredTelemetry): void | Promise<void>;
  onLowered(): void;
};

export type LevelState = ReturnType<typeof createLevelState>;

/** The organisation's level is a ceiling, which the member's choice never raises. */
export function createLevelState({ save, onLowered }: LevelNeeds) {
  /**
   * The member's own level; null follows the organisation. Undefined until the stored state is
   * read.
   */
  let choice: TelemetryLevel | null | undefined;
  /** The level that applied last, once the organisation's was known. */
  let lastLevel: TelemetryLevel | null = null;
  let ceiling: TelemetryLevel | null = null;
  let saved: StoredTelemetry | undefined;
  let isUnreadable = false;
  const known = () => ceiling ?? lastLevel ?? NEW_INSTALL_LEVEL;
  const computeLevel = () => lowerLevel(known(), choice ?? "performance");
  let current = computeLevel();

  function change(): void {
    const before = current;
    current = computeLevel();
    if (ceiling) lastLevel = current;
    // Never overwrite a stored choice that hasn't been read, except with a new one.
    const isChange = saved
      ? choice !== saved.choice || lastLevel !== saved.lastLevel
      : isUnreadable && choice !== undefined;
    if (isChange) {
      saved = { choice: choice ?? null, lastLevel };
      Promise.try(save, saved).catch((error: unknown) => {
        console.warn("[telemetry] could not store the level for the next start:", messageOf(error));
      });
    }
    if (current !== before && lowerLevel(current, before) === current) onLowered();
  }

  return {
    current: () => current,
    /** False until the stored state has been read; the level may be too high until then. */
    isSettled: () => saved !== undefined,
    ceiling: () => ceiling,
    choice: () => choice ?? null,
    setBy: () => (current !== known() ? "member" : "organisation"),
    /**
     * Takes the stored state of an earlier run. What this run has already learned takes precedence.
     */
    remember(stored: StoredTelemetry): void {
      saved = stored;
      if (choice === undefined) choice = stored.choice;
      lastLevel ??= stored.lastLevel;
      change();
    },
    /** The stored state can't be read, so it isn't settled before the member chooses again. */
    noteUnreadable(): void {
      isUnreadable = true;
      change();
    },
    setChoice(next: TelemetryLevel | null): void {
      choice = next;
      change();
    },
    /** Within a run the ceiling only falls: a raised one applies from the next start. */
    adoptCeiling(read: TelemetryLevel): void {
      ceiling = ceiling ? lowerLevel(ceiling, read) : read;
      change();
    },
  };
}
