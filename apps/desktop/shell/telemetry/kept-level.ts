// The desktop's telemetry level: the local server's, kept in a file for the time before it runs.
import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import {
  isTelemetryLevel,
  lowerLevel,
  NEW_INSTALL_LEVEL,
  type TelemetryLevel,
} from "@ombrelay/telemetry/levels";
import { quietly } from "@ombrelay/telemetry/quietly";

type Needs = {
  file: string;
  /** The server's level; null while it has none. It may throw early in the start. */
  readLevel(): TelemetryLevel | null;
  onLowered(): void;
};

export function createKeptLevel({ file, readLevel, onLowered }: Needs) {
  const kept = quietly(() => readFileSync(file, "utf8").trim());
  let held = isTelemetryLevel(kept) ? kept : NEW_INSTALL_LEVEL;

  function take(next: TelemetryLevel): void {
    if (next === held) return;
    const isLower = lowerLevel(held, next) === next;
    held = next;
    // At once and whole: a crash must not turn the member's "off" into an earlier level.
    quietly(() => {
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(`${file}.tmp`, `${next}\n`, { flush: true });
      renameSync(`${file}.tmp`, file);
    });
    if (isLower) onLowered();
  }

  return {
    current(): TelemetryLevel {
      const answered = quietly(readLevel);
      if (isTelemetryLevel(answered)) take(answered);
      return held;
    },

    /** Never raises the level. It holds until the server answers. */
    lowerTo(level: unknown): void {
      if (isTelemetryLevel(level)) take(lowerLevel(held, level));
    },
  };
}
