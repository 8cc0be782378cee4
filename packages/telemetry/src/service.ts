import { randomUUID } from "node:crypto";
import type { LevelSource } from "./levels.ts";
import { logRecordOf, type Severity } from "./log-records.ts";
import { createPipeline, type ExportTarget } from "./pipeline.ts";
import { quietly } from "./quietly.ts";
import type { ResponseLike } from "./references.ts";
import {
  type FrameworkAnswer,
  type IncomingRequest,
  type RequestHandler,
  runMiddleware,
  runRequest,
} from "./request-span.ts";
import { type Attributes, createTracer, markFailed, type Span } from "./spans.ts";
import { errorType, safeStack } from "./thrown-errors.ts";
import { activeSpan } from "./trace-context.ts";

export type TelemetryOptions = {
  /** The service's name. */
  service: string;
  version: string;
  osType?: string;
  installId?: string;
  /** Without one everything goes out. */
  level?: LevelSource;
  /** Without one nothing leaves the process. */
  export?: ExportTarget;
};

type SpanOptions = {
  /** Start a new trace. */
  root?: boolean;
  /** Milliseconds since the epoch. */
  startTime?: number;
};

type RecordedSpan = {
  attributes?: Attributes;
  durationMs?: number;
  failure?: { type: string; stack?: string };
};

const INSTALL_ID_PATTERN = /^[A-Za-z0-9_-]{8,64}$/;

type LogAttributes = Record<string, unknown>;

type ConsoleLogger = Record<Severity, (message: string, attributes?: LogAttributes) => void>;

export type TelemetryService = ReturnType<typeof createTelemetry>;
export type SpanHandle = ReturnType<TelemetryService["startSpan"]>;

/** The telemetry of one named service. Nothing it records ever fails its caller. */
export function createTelemetry(options: TelemetryOptions) {
  const { service, version, level } = options;
  const source = { resource: resourceOf(options), scope: { name: service, version } };
  const pipeline = options.export && createPipeline(options.export, source, level);
  const tracer = createTracer(pipeline?.spans);

  function addException(span: Span, type: string, stack?: string, time = Date.now()): void {
    markFailed(span, type);
    const attributes: Attributes = { "exception.type": type };
    if (stack) attributes["exception.stacktrace"] = stack;
    span.events.push({ name: "exception", time, attributes });
  }

  function log(severity: Severity, message: string, attributes: LogAttributes = {}): void {
    quietly(() => pipeline?.logs.push(logRecordOf(severity, message, attributes)));
  }

  return {
    /** Passes on what others serialised; only with an endpoint of the service's own. */
    relay: pipeline?.relay,

    request: <Answer extends ResponseLike>(
      incoming: IncomingRequest,
      handler: RequestHandler<Answer>,
    ) => runRequest(tracer, incoming, handler),

    middleware: (incoming: IncomingRequest, next: () => Promise<FrameworkAnswer>) =>
      runMiddleware(tracer, incoming, next),

    /** A span that the caller ends, under the active one unless it is a root. */
    startSpan(name: string, attributes: Attributes = {}, { root, startTime }: SpanOptions = {}) {
      const parent = root ? undefined : activeSpan.getStore();
      const span = tracer.start(name, { attributes, parent, startTime });
      return {
        set(more: Attributes): void {
          Object.assign(span.attributes, more);
        },
        /** Passing a `failure` marks the span as failed. */
        end: (failure?: string, endTime?: number): void => tracer.end(span, endTime, failure),
        /** Runs the function with this span as the active one. */
        run: <Result>(action: () => Result): Result => activeSpan.run(span, action),
      };
    },

    /** One error span: the error's type and stack, without its message and the folders named. */
    recordError(name: string, error: unknown, folders: readonly string[] = []): void {
      const span = tracer.start(name, { parent: activeSpan.getStore() });
      addException(span, errorType(error), safeStack(error, folders));
      tracer.end(span);
    },

    /** Records a root span for something that has already finished. */
    recordSpan(name: string, { attributes, durationMs = 0, failure }: RecordedSpan): void {
      quietly(() => {
        const endTime = Date.now();
        const span = tracer.start(name, { attributes, startTime: endTime - durationMs });
        if (failure) addException(span, failure.type, failure.stack, endTime);
        tracer.end(span, endTime);
      });
    },

    log,

    /** Writes to the console's logger first, then keeps a record. */
    logger(consoleLogger: ConsoleLogger): ConsoleLogger {
      if (!pipeline) return consoleLogger;
      const both =
        (severity: Severity) =>
        (message: string, attributes?: LogAttributes): void => {
          consoleLogger[severity](message, attributes);
          log(severity, message, attributes);
        };
      return { info: both("info"), warn: both("warn"), error: both("error") };
    },

    /** Forgets what waits to be sent, after the level fell. */
    discardQueued(): void {
      pipeline?.discardQueued();
    },

    async flush(): Promise<void> {
      await pipeline?.flush();
    },

    async shutdown(): Promise<void> {
      await pipeline?.shutdown();
    },
  };
}

function resourceOf({ service, version, osType, installId, ...options }: TelemetryOptions) {
  const resource: Attributes = {
    "service.name": service,
    "service.version": version,
    "service.instance.id": randomUUID(),
  };
  if (osType) resource["os.type"] = osType;
  if (installId && INSTALL_ID_PATTERN.test(installId)) resource["brivane.install_id"] = installId;
  if (options.export) resource["deployment.environment.name"] = options.export.environment;
  return resource;
}
