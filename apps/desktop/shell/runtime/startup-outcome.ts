// The runtime boots once per process. Its outcome is kept, so that every window and every reload
// gets the same one and none of them starts a second engine. Only Try again boots again.
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { diskAdviceOn } from "@ombrelay/foundation/files/disk-full";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { causeChainOf, fieldOf, messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type {
  StartFailureKind,
  StartupFailure,
  StartupOutcome,
  StartupSuccess,
} from "@ombrelay/types/desktop/runtime";
import { scrubLogText } from "../log/scrub.ts";

type Trigger = "start" | "retry";

type Needs = {
  boot(): Promise<StartupSuccess>;
  /** Ends what an earlier attempt left running. */
  stop(): Promise<unknown>;
  /** Forgets what the earlier attempt reported about itself. */
  reset?(): void;
  warn?(line: string, error: unknown): void;
  report?(outcome: StartupOutcome, attempt: { startedAt: number; trigger: Trigger }): void;
  /** Asked after a failure, to tell a project's folder from the app's own. */
  listProjectFolders?(): Promise<string[]>;
  now?(): number;
};

export type RuntimeBootstrap = ReturnType<typeof createRuntimeBootstrap>;

export function createRuntimeBootstrap({
  boot,
  stop,
  reset,
  warn = (line, error) => console.warn(line, error),
  report,
  listProjectFolders = async () => [],
  now = Date.now,
}: Needs) {
  let held: Promise<StartupOutcome> | undefined;
  let retrying: Promise<StartupOutcome> | undefined;

  async function attempt(trigger: Trigger, work: () => Promise<StartupSuccess>) {
    const startedAt = now();
    const outcome = await Promise.try(work).catch(
      async (error: unknown): Promise<StartupFailure> => {
        const projects = await listProjectFolders().catch(() => []);
        return { ok: false, ...describeStartFailure(error, projects) };
      },
    );
    // The failure screen sends the member to the log, and support has nothing else to read.
    if (!outcome.ok) warn(`[start] the runtime did not start (${outcome.kind}):`, outcome.detail);
    try {
      report?.(outcome, { startedAt, trigger });
    } catch {
      // Telemetry must not change the outcome.
    }
    return outcome;
  }

  async function bootAfter(previous: Promise<StartupOutcome> | undefined) {
    await previous;
    await stop().catch((error: unknown) => {
      warn("[start] stopping the failed attempt failed; starting again anyway", error);
    });
    return boot();
  }

  return {
    /** The kept outcome, which never rejects. The first call starts the boot. */
    ensure(): Promise<StartupOutcome> {
      held ??= attempt("start", boot);
      return held;
    },

    /** Makes the failure the kept outcome. During a retry it is about the old attempt: returns null. */
    fail(failure: StartupFailure): StartupFailure | null {
      if (retrying) return null;
      held = Promise.resolve(failure);
      return failure;
    },

    /** Boots again, or joins the retry that is under way. */
    retry(): Promise<StartupOutcome> {
      if (retrying) return retrying;
      // At once: the page reads the start attempt while it waits, and `stop` may come much later.
      reset?.();
      const previous = held;
      retrying = attempt("retry", () => bootAfter(previous)).finally(() => {
        retrying = undefined;
      });
      held = retrying;
      return retrying;
    },
  };
}

const FOLDER_ERROR_CODES: readonly unknown[] = [
  "ENOENT",
  "ENOTDIR",
  "EACCES",
  "EPERM",
  "EISDIR",
  "EBUSY",
  "EROFS",
  "ELOOP",
  "ENAMETOOLONG",
];

export function describeStartFailure(
  error: unknown,
  projectFolders: readonly string[] = [],
): Omit<StartupFailure, "ok"> {
  const message = messageOf(error);
  const fields = fieldsOf(error);
  const { path, error: fault } = fieldsOf(fields.details);
  // The server says what is wrong in which file only beside its message.
  const output = path && fault ? `${path}: ${fault}` : fields.output;
  const addsOutput = typeof output === "string" && output.trim() && !message.includes(output);
  const detail = addsOutput ? `${message}\n${output}` : message;
  // An engine that found the disk full says so only in its output.
  const advice = memberCanMend(error)?.message ?? diskAdviceOn(detail);
  // The page has a sentence of its own for the engine's failures, which would blame the engine.
  const usual = advice ? "unknown" : kindOf(fields, detail);
  // The window shows both, and sends them with a bug report. An engine may quote the member's keys.
  return {
    error: scrubLogText(advice || message),
    kind: isAboutFolder(error, projectFolders) ? "folder" : usual,
    detail: scrubLogText(advice ? `${advice}\n${detail}` : detail),
  };
}

const isAboutFolder = (failure: unknown, folders: readonly string[]) =>
  causeChainOf(failure).some((link) => {
    const [code, path] = [fieldOf(link, "code"), fieldOf(link, "path")];
    if (!FOLDER_ERROR_CODES.includes(code) || typeof path !== "string") return false;
    return folders.some((folder) => isOrLiesIn(folder, path));
  });

/** The server's errors are recognised by name: their classes are not part of its public face. */
function kindOf(error: Record<string, unknown>, detail: string): StartFailureKind {
  const { name, code, kind } = error;
  if (name === "EngineIsolationError") {
    if (error.exited === true) return "engine_exited";
    return error.unanswered === true ? "engine_timeout" : "engine_not_isolated";
  }
  if (code === "EADDRINUSE" || detail.includes("EADDRINUSE")) return "port_in_use";
  const isKnownKind = kind === "timeout" || kind === "exited" || kind === "spawn_failed";
  return name === "ManagedOpencodeStartError" && isKnownKind ? `engine_${kind}` : "unknown";
}

/** The outcome once the local server has stopped restarting its engine. */
export function engineGaveUpFailure(reason: "not_isolated" | "crashed"): StartupFailure {
  const { displayName } = APP_IDENTITY;
  return reason === "not_isolated"
    ? {
        ok: false,
        kind: "engine_not_isolated",
        error: `The engine was started again and read settings from outside ${displayName}'s folders, so it was stopped.`,
        detail: `A restart of the engine found it reading settings that are not ${displayName}'s, so the app stopped it.`,
      }
    : {
        ok: false,
        kind: "engine_exited",
        error: "The engine kept stopping and was not started again.",
        detail: "It stopped each time it was started, so the app stopped starting it.",
      };
}
