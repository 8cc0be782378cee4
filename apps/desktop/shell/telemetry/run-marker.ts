// A file that exists while the app runs. One that is there at the start was left by a crash.
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import { quietly } from "@ombrelay/telemetry/quietly";

type Needs = {
  file: string;
  version: string;
  /** `run` is undefined when the marker can't be read. */
  onUncleanExit(run: { version: string; startedAt: string } | undefined): void;
};

type Tracked = {
  app: { on(event: "before-quit" | "will-quit", listener: () => void): unknown };
  /** False after a quit that the member called off. */
  isQuitting(): boolean;
};

export function createRunMarker({ file, version, onUncleanExit }: Needs) {
  let isTracking = false;

  /** A run that wrote no marker leaves the file alone: it may be the running instance's. */
  function runEnded(): void {
    if (isTracking) quietly(() => rmSync(file, { force: true }));
  }

  return {
    /** Only for the instance that holds the single-instance lock. */
    trackRun({ app, isQuitting }: Tracked): void {
      isTracking = true;
      quietly(() => {
        if (existsSync(file)) onUncleanExit(readMarker(file));
        const marker = { pid: process.pid, startedAt: new Date().toISOString(), version };
        mkdirSync(dirname(file), { recursive: true });
        writeFileSync(file, `${JSON.stringify(marker)}\n`);
      });
      // The quit that installs an update emits only the first of these.
      app.on("before-quit", () => isQuitting() && runEnded());
      app.on("will-quit", runEnded);
    },
    runEnded,
  };
}

function readMarker(file: string) {
  const { version, startedAt } = readJsonObject(file) ?? {};
  if (typeof version !== "string" || !/^[\w.+-]{1,64}$/.test(version)) return undefined;
  const isDate = typeof startedAt === "string" && !Number.isNaN(Date.parse(startedAt));
  return isDate ? { version, startedAt } : undefined;
}
