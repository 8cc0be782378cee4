// The page's own terminals. Only the page that opened one may use it, and it ends with that page.
import { resolve } from "node:path";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { isExistingDirectory } from "@ombrelay/foundation/files/private-files";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { TerminalChannels } from "@ombrelay/types/desktop/terminal";
import type { WebContents } from "electron";
import { rawText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { pushToPage } from "../bridge/push.ts";
import { createOutputBatcher, createOutputPace } from "./output-batcher.ts";
import { loadSpawnTerminal, type PseudoTerminal, type SpawnTerminal } from "./pseudo-terminal.ts";

const TERMINAL_TYPE = "xterm-256color";
/**
 * `least` lifts a smaller number, and `usual` replaces a value that is no finite number.
 */
const COLUMNS = { least: 20, usual: 80 };
const ROWS = { least: 5, usual: 24 };

/**
 * Just the members used here, so that a plain object can take the place of a real page.
 */
type Page = Pick<WebContents, "id" | "isDestroyed" | "send"> & {
  once(event: "destroyed", listener: () => void): unknown;
};
type Request = { sender: Page };

type Needs = {
  platform: NodeJS.Platform;
  env: Environment;
  realHome: string;
  loadSpawn?(): Promise<SpawnTerminal>;
};

export type Terminals = {
  channels: Handlers<TerminalChannels, Request>;
  /** Ends those of every page. */
  endAll(): void;
};

export function createTerminals(needs: Needs): Terminals {
  const { platform, env, realHome, loadSpawn = loadSpawnTerminal } = needs;
  // An entry lasts from the start of a shell until it is killed or exits. A terminal without one
  // can't be written to, resized or killed.
  const terminalProcesses = new Map<string, { process: PseudoTerminal; webContentsId: number }>();
  // A page gets one "destroyed" listener however many terminals it opens. The set is weak, so it
  // doesn't keep a closed page in memory.
  const watchedPages = new WeakSet<Page>();
  // Counts up only, so a late call for an ended terminal can't reach a newer one under the same
  // id.
  let created = 0;

  // An unknown id and another page's terminal both give undefined, so the callers ignore the two
  // alike.
  function terminalForSender({ sender }: Request, terminalId: unknown) {
    const entry = terminalProcesses.get(rawText(terminalId));
    return entry?.webContentsId === sender.id ? entry.process : undefined;
  }

  function killTerminal(terminalId: string) {
    const entry = terminalProcesses.get(terminalId);
    // Removed before the kill, so that the entry is gone even when `kill` throws. A second call
    // for the same id then does nothing.
    terminalProcesses.delete(terminalId);
    try {
      entry?.process.kill();
    } catch {
      // The process has ended already.
    }
  }

  function killTerminalsWith(page: Page) {
    if (watchedPages.has(page)) return;
    watchedPages.add(page);
    const { id } = page; // A destroyed page throws when it is read.
    page.once("destroyed", () => {
      // A Map allows its entries to be deleted during the loop, which `killTerminal` does.
      for (const [terminalId, { webContentsId }] of terminalProcesses) {
        if (webContentsId === id) killTerminal(terminalId);
      }
    });
  }

  function connect(terminalId: string, terminal: PseudoTerminal, page: Page) {
    terminalProcesses.set(terminalId, { process: terminal, webContentsId: page.id });
    killTerminalsWith(page);
    const output = createOutputBatcher((data) =>
      pushToPage(page, "ombrelay:terminal:data", { terminalId, data }),
    );
    const pace = createOutputPace(terminal);
    terminal.onData((data) => {
      pace.count(data);
      output.add(data);
    });
    terminal.onExit(({ exitCode, signal }) => {
      // The order matters. The entry goes first, so no call reaches the ended process. Ending the
      // pace cancels a pending resume of it. The last output is sent before the exit, so the page
      // has all the text when it learns of the end.
      terminalProcesses.delete(terminalId);
      pace.end();
      output.end();
      pushToPage(page, "ombrelay:terminal:exit", { terminalId, exitCode, signal });
    });
  }

  const channels: Terminals["channels"] = {
    async "ombrelay:terminal:create"({ sender }, options) {
      const { cwd, cols, rows } = fieldsOf(options);
      // The page may close during this wait, so the check has to follow it. Nothing from that
      // check to `connect` awaits, so no "destroyed" event can slip in between before the listener
      // is set.
      const [folder, spawn] = await Promise.all([resolveTerminalCwd(cwd, realHome), loadSpawn()]);
      // Its "destroyed" event has passed, so nothing would ever end this shell.
      if (sender.isDestroyed()) throw new Error("The window closed before its terminal started.");
      // A spawn that throws uses up its number but leaves no entry, and the request rejects.
      const terminalId = `term_${++created}`;
      const terminal = spawn(defaultTerminalShell(platform, env, folder), {
        name: TERMINAL_TYPE,
        cols: sizeOf(cols, COLUMNS),
        rows: sizeOf(rows, ROWS),
        cwd: folder,
        env: {
          ...withoutEngineSettings(env),
          TERM: TERMINAL_TYPE,
          COLORTERM: "truecolor",
          OMBRELAY_TERMINAL: "1",
        },
      });
      connect(terminalId, terminal, sender);
      return { terminalId };
    },

    "ombrelay:terminal:write"(request, terminalId, data) {
      // The page may send anything, so data that is not a string is dropped without an error.
      if (typeof data === "string") terminalForSender(request, terminalId)?.write(data);
    },

    "ombrelay:terminal:resize"(request, id, cols, rows) {
      // Unlike at creation, a value that is no number changes nothing: the usual size would
      // replace the one that the terminal already has.
      if (!Number.isFinite(cols) || !Number.isFinite(rows)) return;
      terminalForSender(request, id)?.resize(sizeOf(cols, COLUMNS), sizeOf(rows, ROWS));
    },

    "ombrelay:terminal:kill"(request, terminalId) {
      // `killTerminal` doesn't ask who calls, so the owner is checked here.
      if (terminalForSender(request, terminalId)) killTerminal(rawText(terminalId));
    },
  };
  return { channels, endAll: () => terminalProcesses.keys().forEach(killTerminal) };
}

/** An engine that the member runs for themselves would otherwise take the app's settings for its own. */
function withoutEngineSettings(env: Environment): Environment {
  // Taking the two variables out leaves the rest in a new object, and `env` itself stays as it
  // was.
  const { OPENCODE_CONFIG, OPENCODE_CONFIG_DIR, ...others } = env;
  return others;
}

/**
 * `folder` matters only on Windows, where a path such as `\\nas\team` rules out cmd.exe even if
 * `COMSPEC` names it.
 */
export function defaultTerminalShell(
  platform: NodeJS.Platform,
  env: Environment,
  folder = "",
): string {
  // In a folder on a network drive, whose real path has no drive letter, cmd.exe says that it can't
  // start there and begins in the Windows folder.
  if (platform === "win32" && folder.startsWith("\\\\")) return "powershell.exe";
  if (platform === "win32") return environmentValue(env, "COMSPEC") ?? "powershell.exe";
  return environmentValue(env, "SHELL") ?? (platform === "darwin" ? "/bin/zsh" : "/bin/bash");
}

/**
 * Anything but the path of an existing folder leads to the home folder. A drive that doesn't
 * answer is different: the check throws, and the request for the terminal fails with it.
 */
async function resolveTerminalCwd(cwd: unknown, realHome: string): Promise<string> {
  if (typeof cwd !== "string" || !cwd.trim()) return realHome;
  const folder = resolve(cwd);
  await assertDriveAnswers(folder);
  return (await isExistingDirectory(folder)) ? folder : realHome;
}

/**
 * For columns, 120.7 gives 120, 10 gives 20 and the text "90" gives 80, since `Number.isFinite`
 * doesn't convert text. There is no upper limit.
 */
const sizeOf = (asked: unknown, { least, usual }: typeof COLUMNS) =>
  Number.isFinite(asked) ? Math.max(least, Math.floor(asked as number)) : usual;
