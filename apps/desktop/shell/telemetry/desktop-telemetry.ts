// The main process's own telemetry: crashes, start-ups, moves and calls to the maker's cloud. Of an
// error it records the type and the frames; the message goes only to the main log. Nothing here
// throws into the app.
import { format } from "node:util";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { APP_IDENTITY, osTypeOf } from "@ombrelay/foundation/build/build-identity";
import type * as TelemetryPackage from "@ombrelay/telemetry";
import type { TelemetryLevel } from "@ombrelay/telemetry/levels";
import { quietly } from "@ombrelay/telemetry/quietly";
import type { LogFile } from "../log/log-file.ts";
import { type Watched, watchCrashes } from "./crash-watch.ts";
import { createKeptLevel } from "./kept-level.ts";
import { asWord, type OutcomeRecord } from "./outcome-records.ts";
import { createRunMarker } from "./run-marker.ts";
import type { TelemetryTarget } from "./target.ts";

const FLUSH_LIMIT_MS = 3000;
/**
 * Reading the level also saves a change to the file, so this is about the longest the file can lag
 * behind the server when nothing else asks.
 */
const LEVEL_POLL_MS = 30_000;

/**
 * Level, token and organisation are functions because they can change during a run; they are asked
 * for again whenever they are needed.
 */
export type DesktopTelemetryOptions = {
  version: string;
  platform: NodeJS.Platform;
  files: { telemetryLevelFile: string; runMarkerFile: string };
  installId?: string;
  target: TelemetryTarget | null;
  loadTelemetry(): Promise<typeof TelemetryPackage>;
  /** The local server's level; null while it has none. */
  readLevel(): TelemetryLevel | null;
  getAccessToken(): Promise<string | null | undefined>;
  getOrganisation(): Promise<string | null>;
  fetchImpl(address: string, init: RequestInit): Promise<Response>;
  logFile?: Pick<LogFile, "write">;
  /** Hidden in stack frames. */
  folders: readonly string[];
};

/** One call to the cloud. `end` without a status means that no response came. */
type CallHandle = { headers: Record<string, string>; end(status?: number): void };

/**
 * All failed calls share this one object. It is frozen, so a caller that wants to add headers must
 * copy them first: writing to them throws in a module.
 */
const NO_CALL: CallHandle = Object.freeze({ headers: Object.freeze({}), end() {} });

export type DesktopTelemetry = ReturnType<typeof createRecording>;

export async function createDesktopTelemetry(
  options: DesktopTelemetryOptions,
): Promise<DesktopTelemetry> {
  const { logFile, target } = options;
  let loaded: typeof TelemetryPackage;
  try {
    loaded = await options.loadTelemetry();
  } catch (error) {
    // The whole error may go into this line, because it stays in the local log.
    logFile?.write("WARN", `telemetry is off: its bundle could not be loaded: ${format(error)}`);
    return SILENT;
  }
  const sending = target ? `to ${target.environment}` : "nothing (no target)";
  logFile?.write("INFO", `telemetry: bundle loaded, sending ${sending}`);
  return createRecording(loaded, options);
}

function createRecording(loaded: typeof TelemetryPackage, options: DesktopTelemetryOptions) {
  const { version, files, target } = options;
  const log: LogFile["write"] = (...line) => options.logFile?.write(...line);
  const level = createKeptLevel({
    file: files.telemetryLevelFile,
    readLevel: options.readLevel,
    // `service` is declared further down, so nothing may lower the level before it is assigned;
    // the arrow function would throw a ReferenceError. The timer below is no danger, since it
    // first fires in a later turn.
    onLowered: (): void => service.discardQueued(),
  });
  // Keeps the file current while nothing is recorded.
  setInterval(level.current, LEVEL_POLL_MS).unref();

  // Without a target there is no transport, and the service then gets no `export`.
  const transport =
    target &&
    loaded.createRelayTransport({
      tesselApiUrl: target.tesselApiUrl,
      fetch: options.fetchImpl,
      // Handed over as a function, so the transport can ask for the level as it is then and not as
      // it was when the record was made.
      maySend: () => level.current() !== "off",
      async getIdentity() {
        const [token, organisation] = await Promise.all([
          options.getAccessToken(),
          options.getOrganisation(),
        ]);
        // A token without an organisation, or the reverse, counts as no identity.
        return token && organisation ? { token, organisation } : null;
      },
    });
  const service = loaded.createTelemetry({
    service: APP_IDENTITY.telemetryServices.desktop,
    version,
    osType: osTypeOf(options.platform),
    installId: options.installId,
    level: level.current,
    export: transport ? { environment: target.environment, transport } : undefined,
  });
  // A failed flush is swallowed here. Left alone it would become an unhandled rejection, which
  // `watchCrashes` records and sends, and that send could fail again.
  const send = () => service.flush().catch(() => {});

  /** Sends at once, since the process may be about to end. */
  function recordNow(record: () => void): void {
    // An error while recording stays inside `quietly`, and the send still follows for whatever is
    // already queued.
    quietly(record);
    void send();
  }

  const captureError = (name: string, error: unknown): void =>
    recordNow(() => service.recordError(name, error, options.folders));

  // The span ends as soon as it starts: it marks a moment and not a duration. `asWord` reduces the
  // reason, so free text is not passed on.
  const recordFailure = (name: string, reason: unknown, attributes?: Record<string, string>) =>
    recordNow(() => service.startSpan(name, attributes).end(asWord(reason)));

  function startCall(method: string): CallHandle {
    const span = service.startSpan("tessel-api request", { "http.request.method": method });
    return {
      headers: span.run(loaded.traceHeaders),
      // No status gives "request_failed", 503 gives "503", and 404 ends without an error, since
      // the cloud did answer.
      end(status) {
        if (status === undefined) span.end("request_failed");
        else span.end(status >= 500 ? String(status) : undefined);
      },
    };
  }

  const runMarker = createRunMarker({
    file: files.runMarkerFile,
    version,
    // `run` is missing when the marker can't be read. The unclean exit is recorded all the same,
    // only without the version.
    onUncleanExit(run) {
      const which = run ? ` (version ${run.version}, started ${run.startedAt})` : "";
      log("WARN", `the last run did not end cleanly${which}`);
      recordFailure(
        "brivane.desktop.unclean_exit",
        "unclean_exit",
        run && { "brivane.run.version": run.version },
      );
    },
  });

  return {
    ...runMarker,
    level: level.current,
    lowerTo: level.lowerTo,
    isTraceId: loaded.isTraceId,
    referenceOf: loaded.referenceOf,
    captureError,
    // If starting the span throws, the caller gets the empty handle, and its request goes out
    // without trace headers.
    startCall: (method: string) => quietly(() => startCall(method)) ?? NO_CALL,
    watch: (watched: Watched): void => watchCrashes(watched, { log, captureError, recordFailure }),

    // The record arrives after the event is over. Its own start time is passed on, so the span
    // covers the whole start-up or move. `failure` is compared with undefined, so even an empty
    // string counts as a failure.
    recordOutcome: ({ name, startedAt, failure, attributes }: OutcomeRecord): void =>
      recordNow(() =>
        service
          .startSpan(name, attributes, { root: true, startTime: startedAt })
          .end(failure === undefined ? undefined : asWord(failure)),
      ),

    /** Sends what is queued, but waits at most three seconds. */
    flush: (): Promise<void> => firstOf(send(), { ms: FLUSH_LIMIT_MS }),
  };
}

/** Stands in when the package can't be loaded: the app runs on, and nothing is recorded. */
const SILENT: DesktopTelemetry = {
  // Typed as the real recording, so a member added there must be added here too before this
  // compiles.
  trackRun() {},
  runEnded() {},
  level: () => "off",
  lowerTo() {},
  // With no package to judge the format, no value is accepted as a trace id.
  isTraceId: (_value): _value is string => false,
  referenceOf: () => undefined,
  captureError() {},
  startCall: () => NO_CALL,
  watch() {},
  recordOutcome() {},
  async flush() {},
};
