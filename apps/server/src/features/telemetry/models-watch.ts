// Notices a member who can't chat at all: signed in, with an organisation, and yet the engine has
// had no models for a full minute. That is recorded at most once for each start.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { readBrivaneOrganization } from "../../agent/models/facts-cache.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getBrivaneAccessTokenProvider } from "../../core/desktop-slots/access-token.ts";
import { readRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { BRIVANE_PROVIDER_ID } from "../../core/state/model-provider.ts";

type Needs = {
  signedIn(): Promise<boolean>;
  hasOrganisation(): Promise<boolean>;
  hasModels(): Promise<boolean>;
  record(): void;
  now?(): number;
  /** Starts a repeating timer, and returns its stop. */
  every?(check: () => Promise<void>, intervalMs: number): () => void;
  intervalMs?: number;
  graceMs?: number;
};

/** Returns the function that stops the watch. */
export function watchModelsPresence(needs: Needs): () => void {
  const { now = steadyNow, every = repeat, intervalMs = 30_000, graceMs = 60_000 } = needs;
  let missingSince: number | undefined;
  let isChecking = false;
  let hasEnded = false;

  function stop(): void {
    hasEnded = true;
    stopTimer();
  }

  async function check(): Promise<void> {
    if (await needs.hasModels()) return stop();
    missingSince ??= now();
    if (now() - missingSince < graceMs) return;
    // Asked last, since the sign-in may refresh itself over the network.
    if (!(await needs.signedIn()) || !(await needs.hasOrganisation())) {
      missingSince = undefined;
    } else if (!hasEnded) {
      stop();
      needs.record();
    }
  }

  const stopTimer = every(async () => {
    if (hasEnded || isChecking) return;
    isChecking = true;
    // A check that fails says nothing about the models; the next one asks again.
    await check().catch(() => {});
    isChecking = false;
  }, intervalMs);
  return stop;
}

function repeat(check: () => void, intervalMs: number): () => void {
  const timer = setInterval(check, intervalMs).unref();
  return () => clearInterval(timer);
}

/** The watch over the engine that this server manages. */
export const watchEngineModels = (config: ServerConfig) =>
  watchModelsPresence({
    signedIn: async () => Boolean(await getBrivaneAccessTokenProvider()?.()),
    hasOrganisation: async () => (await readBrivaneOrganization(config)) !== null,
    async hasModels() {
      const { provider } = await readRuntimeOpencodeConfig(config);
      const { models } = fieldsOf(fieldsOf(provider)[BRIVANE_PROVIDER_ID]);
      return Object.keys(fieldsOf(models)).length > 0;
    },
    record: () =>
      config.telemetry?.recordSpan("brivane.models.missing", {
        failure: { type: "no_models" },
      }),
  });
