// The computer-use helper is a macOS application of its own, since only such a one can be granted
// the Accessibility and Screen Recording permissions. The app only ever runs its command lines.
import { execFile } from "node:child_process";
import { join } from "node:path";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textsIn } from "@ombrelay/foundation/values/texts";
import type { ComputerUsePermissions, RunningApps } from "@ombrelay/types/desktop/computer-use";
import type { Shell } from "electron";
import { type StartProgram, spawnDetached } from "./spawn-detached.ts";

const EXECUTABLE = "ComputerUse";
const SOURCE_FOLDER = "native/computer-use";
const BUILD_FOLDERS = [
  "release",
  "arm64-apple-macosx/release",
  "debug",
  "arm64-apple-macosx/debug",
];
const NOT_FOUND = `Helper binary not found. Its sources come separately: put them in apps/desktop/${SOURCE_FOLDER} and run "swift build" there on macOS.`;
const ANSWER_LIMIT_MS = 5_000;

type Needs = {
  platform: NodeJS.Platform;
  env: Environment;
  isPackaged: boolean;
  /** The installed app's resources folder, when there is one. */
  resourcesPath?: string;
  /** The desktop package's folder in the source tree. */
  desktopFolder: string;
  /** The script that a development run starts as MCP server when there is no helper. */
  developmentEntry: string;
  shell: Pick<Shell, "openPath">;
  startProgram?: StartProgram;
  answerLimitMs?: number;
};

export type ComputerUse = ReturnType<typeof createComputerUse>;

export function createComputerUse(needs: Needs) {
  const { platform, env, isPackaged, resourcesPath, desktopFolder, shell } = needs;
  const { startProgram = spawnDetached, answerLimitMs = ANSWER_LIMIT_MS } = needs;

  const findBundle = () =>
    firstPresent([
      trustSwitch.computerUseApp(env),
      resourcesPath && join(resourcesPath, "helpers", APP_IDENTITY.computerUseAppFileName),
      join(desktopFolder, "resources", "helpers", APP_IDENTITY.computerUseAppFileName),
    ]);

  function findShippedExecutable() {
    const bundle = findBundle();
    return firstPresent([
      trustSwitch.computerUseBinary(env),
      bundle && join(bundle, "Contents", "MacOS", EXECUTABLE),
    ]);
  }

  function findExecutable() {
    const built = (folder: string) =>
      join(desktopFolder, SOURCE_FOLDER, ".build", folder, EXECUTABLE);
    return findShippedExecutable() ?? firstExisting(isPackaged ? [] : BUILD_FOLDERS.map(built));
  }

  return {
    /** The command that runs the helper as an MCP server, or null when this build has none. */
    getComputerUseMcpCommand(): string[] | null {
      const executable = findShippedExecutable();
      if (executable) return [executable, "mcp"];
      if (isPackaged) return null;
      if (trustSwitch.devMode(env)) return ["node", needs.developmentEntry, "mcp"];
      throw new Error(
        `Computer Use is not available in this build. Make sure you are running a packaged ${APP_IDENTITY.displayName} or development build.`,
      );
    },

    /** Asks a new process each time, since a running one does not see a permission change. */
    async checkComputerUsePermissions(): Promise<ComputerUsePermissions> {
      const executable = findExecutable();
      if (!executable) return failedCheck(NOT_FOUND);
      const answer = await runHelper(executable, "--check", answerLimitMs);
      if (answer === "not started") return failedCheck("Failed to run permission check.");
      if (answer === "not JSON") return failedCheck("Permission check returned invalid output.");
      return {
        ok: answer["ok"] === true,
        accessibility: answer["accessibility"] === true,
        screenRecording: answer["screenRecording"] === true,
      };
    },

    async listRunningApps(): Promise<RunningApps> {
      const executable = platform === "darwin" ? findExecutable() : undefined;
      const answer = executable && (await runHelper(executable, "--list-apps", answerLimitMs));
      const { ok, apps } = fieldsOf(answer);
      return { ok: ok === true, apps: textsIn(apps) };
    },

    async openComputerUseSetupApp(): Promise<void> {
      const bundle = findBundle();
      if (bundle) {
        // Opened by the system, the bundle runs under its own identity and not as our child.
        const failure = await shell.openPath(bundle);
        if (failure) console.error("[ComputerUse] could not open the setup app:", failure);
        return;
      }
      const executable = findExecutable();
      if (!executable) throw new Error(NOT_FOUND);
      // The permission check that follows tells the page when the program cannot be run.
      await startProgram(executable, []).catch((error) =>
        console.error("[ComputerUse] could not start the setup app:", error),
      );
    },
  };
}

type Answer = Record<string, unknown> | "not started" | "not JSON";

function runHelper(executable: string, flag: string, limitMs: number): Promise<Answer> {
  return new Promise<Answer>((resolve) => {
    const limit = { timeout: limitMs, killSignal: "SIGKILL" } as const;
    const child = execFile(executable, [flag], limit, (_error, output) => {
      resolve(child.pid === undefined ? "not started" : parseOutput(output));
    });
    child.stdin?.end();
  }).catch(() => "not started");
}

function parseOutput(output: string): Answer {
  try {
    return fieldsOf(JSON.parse(output));
  } catch {
    return "not JSON";
  }
}

const failedCheck = (error: string): ComputerUsePermissions => ({
  ok: false,
  accessibility: false,
  screenRecording: false,
  error,
});

const firstPresent = (paths: (string | undefined)[]) => firstExisting(textsIn(paths));
