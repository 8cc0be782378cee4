// The desktop's telemetry level: the local server's, kept in a file for the time before it runs.
import { readFileSync } from "node:fs";
import {
  isTelemetryLevel,
  lowerLevel,
  NEW_INSTALL_LEVEL,
  type TelemetryLevel,
} from "@ombrelay/telemetry/levels";
import { quietly } from "@ombrelay/telemetry/quietly";
import { replaceFileNow } from "../runtime/replace-file-now.ts";

type Needs = {
  file: string;
  /** The server's level; null while it has none. It may throw early in the start. */
  readLevel(): TelemetryLevel | null;
  onLowered(): void;
};

export function createKeptLevel({ file, readLevel, onLowered }: Needs) {
  const kept = quietly(() => readFileSync(file, "utf8").trim());
  let held = isTelemetryLevel(kept) ? kept : NEW_INSTALL_LEVEL;

  function setLevel(next: TelemetryLevel): void {
    if (next === held) return;
    const isLower = lowerLevel(held, next) === next;
    held = next;
    // At once and whole: a crash must not turn the member's "off" into an earlier level.
    quietly(() => replaceFileNow(file, `${next}\n`));
    if (isLower) onLowered();
  }

  return {
    current(): TelemetryLevel {
      const fromServer = quietly(readLevel);
      if (isTelemetryLevel(fromServer)) setLevel(fromServer);
      return held;
    },

    /** Never raises the level. It holds until the server has a level. */
    lowerTo(level: unknown): void {
      if (isTelemetryLevel(level)) setLevel(lowerLevel(held, level));
    },
  };
}
