// Opens a link in the member's browser or mail program.
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { windowsProgram } from "@ombrelay/foundation/process/windows-program";
import type { OpenExternalResult } from "@ombrelay/types/desktop/system";
import { type StartProgram, spawnDetached } from "./spawn-detached.ts";

/** Any other scheme would go to whatever program the system has registered for it. */
const ALLOWED_SCHEMES = ["http:", "https:", "mailto:"];
const DEFAULT_TIMEOUT_MS = 4_000;
const DEFAULT_HANG_MS = 20_000;

export type OpenExternalNeeds = {
  openExternal(url: string): Promise<void>;
  platform: NodeJS.Platform;
  env?: Environment;
  /** After this long without a result, the link counts as opened. */
  timeoutMs?: number;
  /** After this much longer without a result, Windows gets the fallback. */
  hangMs?: number;
  startProgram?: StartProgram;
};

type Outcome = "opened" | "silent" | { reason: string };

/** Never throws, and resolves within `timeoutMs` however slow the browser is. */
export async function openExternalUrl(
  text: string,
  needs: OpenExternalNeeds,
): Promise<OpenExternalResult> {
  const url = URL.parse(text.trim());
  if (!url || !ALLOWED_SCHEMES.includes(url.protocol)) {
    // Only the scheme is logged: the rest of an address may carry a token.
    const scheme = url?.protocol ?? "(unparseable)";
    console.warn("[shell] refused to open external URL with scheme:", scheme);
    return { ok: false, error: "unsupported scheme", tried: [] };
  }
  if (url.protocol === "mailto:" && namesAttachment(url.href)) {
    console.warn("[shell] refused to open a mail link that attaches a file");
    return { ok: false, error: "attaches a file", tried: [] };
  }

  const { platform, timeoutMs = DEFAULT_TIMEOUT_MS, hangMs = DEFAULT_HANG_MS } = needs;
  const { openExternal, startProgram = spawnDetached } = trustSwitch.simulateOpenExternalFailure(
    needs.env,
  )
    ? { openExternal: simulateFailure, startProgram: simulateFailure }
    : needs;
  const fallback = platform === "win32" ? () => startFallback(url.href, startProgram) : undefined;

  const opening = outcomeOf(() => openExternal(url.href));
  const outcome = await within(opening, timeoutMs);
  if (outcome === "opened") return { ok: true, via: "main" };
  if (outcome === "silent") {
    // No fallback yet: a slow browser may still open the link, which would give two tabs.
    warnOfSilence(timeoutMs);
    void followUp(opening, hangMs, fallback);
    return { ok: true, via: "main", timedOut: true };
  }

  console.error("[shell] openExternal failed:", outcome.reason);
  if (await fallback?.()) return { ok: true, via: "fallback" };
  return { ok: false, error: outcome.reason, tried: fallback ? ["main", "fallback"] : ["main"] };
}

/**
 * Some systems attach the file of this computer that a mail link names, and any page can make such a
 * link. They also read it out of another field's text, behind anything that may separate two fields.
 * Only behind a word it is sure to be text.
 */
const namesAttachment = (link: string) =>
  /(?:[^\w ]|%[0-7][0-9a-f]) *attach(?:ment)?=/i.test(
    link.replace(/%[0-7][0-9a-f]/gi, decodeURIComponent),
  );

/** Watches an attempt that the caller was already told had started. */
async function followUp(opening: Promise<Outcome>, hangMs: number, fallback?: () => unknown) {
  const outcome = await (fallback ? within(opening, hangMs, { keepAlive: false }) : opening);
  if (outcome === "opened") return;
  if (outcome === "silent") warnOfSilence(hangMs);
  else
    console.error("[shell] openExternal failed after it was counted as started:", outcome.reason);
  fallback?.();
}

async function startFallback(url: string, startProgram: StartProgram): Promise<boolean> {
  console.error("[shell] attempting rundll32 browser fallback");
  try {
    await startProgram(windowsProgram("rundll32"), ["url.dll,FileProtocolHandler", url]);
    return true;
  } catch (error) {
    console.error("[shell] rundll32 browser fallback failed:", reasonOf(error));
    return false;
  }
}

async function outcomeOf(open: () => Promise<void>): Promise<Outcome> {
  try {
    await open();
    return "opened";
  } catch (error) {
    return { reason: reasonOf(error) };
  }
}

function within(opening: Promise<Outcome>, ms: number, { keepAlive = true } = {}) {
  const silence = Promise.withResolvers<Outcome>();
  const timer = setTimeout(silence.resolve, ms, "silent");
  if (!keepAlive) timer.unref();
  return Promise.race([opening, silence.promise]).finally(() => clearTimeout(timer));
}

const warnOfSilence = (ms: number) =>
  console.warn(`[shell] openExternal has not answered after ${ms}ms`);

const simulateFailure = () => Promise.reject(new Error("simulated failure"));

const reasonOf = (error: unknown): string =>
  error instanceof Error && error.message.trim() ? error.message : String(error ?? "unknown error");
