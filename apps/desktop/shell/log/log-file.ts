// The main process's log. It stays on the member's computer: one file a day, kept for a week, or for
// less when something fills it.
import {
  appendFileSync,
  createReadStream,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { dirname, join } from "node:path";
import { format } from "node:util";
import { scrubLogText } from "./scrub.ts";

export const LOG_RETENTION_MS = 7 * 24 * 60 * 60 * 1000;
export const LOG_FILE_MAX_BYTES = 5 * 1024 * 1024;
/** Something that fails in a loop must not fill the disk. */
const MAX_FILES = 20;

const CONSOLE_LEVELS = {
  log: "INFO",
  info: "INFO",
  debug: "DEBUG",
  warn: "WARN",
  error: "ERROR",
} as const;

type ConsoleMethod = keyof typeof CONSOLE_LEVELS;
export type LogLevel = (typeof CONSOLE_LEVELS)[ConsoleMethod];

const LOG_FILE_NAME = /^main-\d{4}-\d{2}-\d{2}(?:\.\d+)?\.log$/;

type Needs = { dir: string; now?: () => number; retentionMs?: number; maxFileBytes?: number };

export type LogFile = ReturnType<typeof createLogFile>;

export function createLogFile({
  dir,
  now = Date.now,
  retentionMs = LOG_RETENTION_MS,
  maxFileBytes = LOG_FILE_MAX_BYTES,
}: Needs) {
  let prunedDay: string | undefined;
  /** The file being written and its size, which is read from disk only once. */
  let counted: { path: string; bytes: number } | undefined;

  /** Synchronous, so that a crash's last line is on the disk. Never throws. */
  function write(level: LogLevel, text: string): void {
    try {
      const time = new Date(now());
      append(time, `${time.toISOString()} ${level} ${scrubLogText(text)}\n`);
    } catch {
      // The line is lost. The file may have been removed, so the next write measures it again.
      counted = undefined;
    }
  }

  function append(time: Date, line: string): void {
    const day = dayOf(time);
    const path = join(dir, `main-${day}.log`);
    mkdirSync(dir, { recursive: true });
    if (prunedDay !== day) {
      prunedDay = day;
      prune();
    }
    if (counted?.path !== path) {
      counted = { path, bytes: statSync(path, { throwIfNoEntry: false })?.size ?? 0 };
    }
    if (counted.bytes >= maxFileBytes) {
      renameSync(path, join(dir, `main-${day}.${time.getTime()}.log`));
      counted.bytes = 0;
      prune();
    }
    appendFileSync(path, line, { mode: 0o600 });
    counted.bytes += Buffer.byteLength(line);
  }

  /** The log's files, oldest first; none when the folder can't be listed. */
  function files() {
    try {
      return readdirSync(dir)
        .filter((name) => LOG_FILE_NAME.test(name))
        .map((name) => {
          const path = join(dir, name);
          const { size, mtimeMs } = statSync(path);
          return { name, path, bytes: size, modifiedAt: mtimeMs };
        })
        .sort((a, b) => a.modifiedAt - b.modifiedAt || (a.name < b.name ? -1 : 1));
    } catch {
      return [];
    }
  }

  function prune(): void {
    const found = files();
    for (const [at, { path, modifiedAt }] of found.entries()) {
      try {
        if (now() - modifiedAt > retentionMs || at < found.length - MAX_FILES) rmSync(path);
      } catch {
        // The next day's prune tries again.
      }
    }
  }

  /** Copies the whole log, oldest file first, into one file. */
  async function exportTo(destination: string): Promise<{ path: string; bytes: number }> {
    await mkdir(dirname(destination), { recursive: true });
    // It may lie in a folder that others can read.
    await using output = await open(destination, "w", 0o600);
    if (process.platform !== "win32") await output.chmod(0o600);
    for (const { path } of files()) await output.writeFile(createReadStream(path));
    return { path: destination, bytes: (await output.stat()).size };
  }

  /** Copies what the console prints into the log. Returns a function that ends the copying. */
  function teeConsole(target: Pick<Console, ConsoleMethod> = console): () => void {
    const restores = (Object.keys(CONSOLE_LEVELS) as ConsoleMethod[]).map((method) => {
      const print = target[method];
      target[method] = (...args: unknown[]) => {
        try {
          write(CONSOLE_LEVELS[method], format(...args));
        } catch {
          // A value that can't be formatted must not fail the caller.
        }
        return print.apply(target, args);
      };
      return () => {
        target[method] = print;
      };
    });
    return () => {
      for (const restore of restores) restore();
    };
  }

  return { dir, write, files, prune, exportTo, teeConsole };
}

/** The local calendar day, as YYYY-MM-DD. */
function dayOf(time: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  return `${time.getFullYear()}-${twoDigits(time.getMonth() + 1)}-${twoDigits(time.getDate())}`;
}
