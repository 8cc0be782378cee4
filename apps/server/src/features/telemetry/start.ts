// The server's telemetry: the one level, from the organisation and the member, and two services.

import { firstOf } from "@ombrelay/foundation/async/first-of";
import { APP_IDENTITY, osTypeOf } from "@ombrelay/foundation/build/build-identity";
import {
  createRelayTransport,
  createTelemetry,
  type Limits,
  type TelemetryLevel,
  type TelemetryService,
} from "@ombrelay/telemetry";
import { createModelCalls, type ModelCalls } from "../../agent/models/model-calls.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { AccessTokenProvider } from "../../core/desktop-slots/access-token.ts";
import { externalFetch, vouchBrivaneOrigins } from "../../core/http/outbound.ts";
import type { StoredTelemetry } from "../../core/state/app-rows.ts";
import { createLevelState, type LevelState } from "./level-state.ts";
import { createMessageSpans, type MessageSpans } from "./message-spans.ts";

const NOTHING_STORED: StoredTelemetry = { choice: null, lastLevel: null };

/** Where telemetry may go; the desktop decides. */
export type TelemetryTarget = { tesselApiUrl: string; environment: "prod" | "staging" };

/** What an embedding program gives the server. A standalone server has none of it. */
export type TelemetryStartOptions = {
  target?: TelemetryTarget | null;
  installId?: string;
  /** The organisation's level, when it can be read. */
  readCeiling?(): Promise<TelemetryLevel | null>;
  /** Lets the desktop store a lower level at once, so that even a crash doesn't lose it. */
  onLevelLowered?(): void;
  /** Without it no usage is counted. Only a test build shortens a chat's quiet time. */
  usage?: { quietMs?: number };
  limits?: Partial<Limits>;
  checkIntervalMs?: number;
};

export type ServerTelemetry = {
  /** What the server itself does. */
  telemetry: TelemetryService;
  /** What the window reports of its screens. */
  screens: TelemetryService;
  level: LevelState;
  /** Resolves when the stored level has been read, or can't be, a moment after the start. */
  levelRead: Promise<void>;
  /** Call it for another organisation, which may allow less than the one before. */
  checkLevel(): void;
  messages: MessageSpans;
  /** The spans of the calls that the model proxy forwards. */
  modelCalls: ModelCalls;
  stop(): Promise<void>;
};

type TelemetryNeeds = {
  config: ServerConfig;
  version: string;
  options?: TelemetryStartOptions;
  getAccessToken(): AccessTokenProvider | null;
  getOrganisation(): string | null | undefined | Promise<string | null | undefined>;
  /** Stores the level between runs. It is read after the start. */
  memory?: {
    read(): StoredTelemetry | Promise<StoredTelemetry>;
    write(record: StoredTelemetry): void | Promise<void>;
  };
};

const LEVEL_CHECK_INTERVAL_MS = 30_000;
const LAST_FLUSH_MS = 1000;

export function startServerTelemetry({
  config,
  version,
  options = {},
  getAccessToken,
  getOrganisation,
  memory,
}: TelemetryNeeds): ServerTelemetry {
  const { target, installId, limits, readCeiling } = options;
  const level = createLevelState({
    save: (record) => memory?.write(record),
    onLowered: () => {
      for (const service of [telemetry, screens]) service.discardQueued();
      options.onLevelLowered?.();
    },
  });

  // Opening the database takes longer than the rest of the start. Nothing is sent before that.
  const remembered = new Promise(setImmediate)
    .then(() => memory?.read() ?? NOTHING_STORED)
    .then(level.remember, level.noteUnreadable);

  vouchBrivaneOrigins(() => [
    ...(config.tesselApiOrigins?.() ?? []),
    ...(target ? [target.tesselApiUrl] : []),
  ]);
  const transport =
    target &&
    createRelayTransport({
      tesselApiUrl: target.tesselApiUrl,
      fetch: externalFetch,
      timeoutMs: limits?.timeoutMs,
      maySend: () => remembered.then(() => level.isSettled() && level.current() !== "off"),
      async getIdentity() {
        const [token, organisation] = await Promise.all([getAccessToken()?.(), getOrganisation()]);
        return token && organisation ? { token, organisation } : null;
      },
    });
  const createService = (service: string) =>
    createTelemetry({
      service,
      version,
      osType: osTypeOf(process.platform),
      installId,
      level: level.current,
      export: transport ? { environment: target.environment, transport, limits } : undefined,
    });
  const telemetry = createService(APP_IDENTITY.telemetryServices.server);
  const screens = createService(APP_IDENTITY.telemetryServices.screens);

  const messages = createMessageSpans(telemetry);

  const ceiling = readCeiling && followCeiling(readCeiling, level, options.checkIntervalMs);

  config.telemetry = telemetry;
  return {
    telemetry,
    screens,
    level,
    levelRead: remembered,
    checkLevel: () => void ceiling?.check(),
    messages,
    modelCalls: createModelCalls({ telemetry, messages }),
    async stop() {
      ceiling?.stop();
      messages.close();
      await remembered;
      if (config.telemetry === telemetry) config.telemetry = undefined;
      const flushed = Promise.allSettled([telemetry.flush(), screens.flush()]);
      await firstOf(flushed, { ms: LAST_FLUSH_MS });
      for (const service of [telemetry, screens]) service.shutdown().catch(() => {});
    },
  };
}

/** Polls the organisation's level, one read at a time. `check` reads it at once. */
function followCeiling(
  read: () => Promise<TelemetryLevel | null>,
  level: LevelState,
  intervalMs = LEVEL_CHECK_INTERVAL_MS,
) {
  async function check(): Promise<void> {
    try {
      const ceiling = await read();
      if (ceiling) level.adoptCeiling(ceiling);
    } catch {
      // If the read fails, the level stays as it is.
    }
  }
  let isReading = false;
  async function poll(): Promise<void> {
    if (isReading) return;
    isReading = true;
    await check();
    isReading = false;
  }
  poll();
  const timer = setInterval(poll, intervalMs).unref();
  return { check, stop: () => clearInterval(timer) };
}
