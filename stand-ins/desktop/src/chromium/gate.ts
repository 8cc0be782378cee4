// The one place where a Chromium's requests are held and judged. It sits on the browser's own
// session, because interception per page misses a new window's first request.
import type { Protocol } from "devtools-protocol";
import { type CdpSession, ignoreGone } from "./connection.ts";

export type HeldRequest = Protocol.Fetch.RequestPausedEvent;

export type Verdict =
  | { fail: Protocol.Network.ErrorReason }
  | { fulfill: Omit<Protocol.Fetch.FulfillRequestRequest, "requestId"> }
  | { changeResponse: Omit<Protocol.Fetch.ContinueResponseRequest, "requestId"> };

export type Check = {
  /** What must be held for this check. Holding costs time, so ask for no more than is needed. */
  patterns: Protocol.Fetch.RequestPattern[];
  /** Whether HTTP sign-ins are held too; the check's module answers `Fetch.authRequired`. */
  holdsSignIns?: boolean;
  /** Whether it is asked before the checks that don't go first. */
  goesFirst?: boolean;
  /** Also sees what other checks asked for. Returning nothing leaves the request to the next. */
  judge(request: HeldRequest): Verdict | undefined | Promise<Verdict | undefined>;
};

const byTurn = (a: Check, b: Check) => Number(!!b.goesFirst) - Number(!!a.goesFirst);

export function createGate(browser: CdpSession) {
  const checks = new Set<Check>();

  const update = () =>
    browser.send("Fetch.enable", {
      patterns: [...checks].flatMap((check) => check.patterns),
      handleAuthRequests: [...checks].some((check) => check.holdsSignIns),
    });

  async function judge(request: HeldRequest): Promise<Verdict | undefined> {
    try {
      for (const check of [...checks].sort(byTurn)) {
        const verdict = await check.judge(request);
        if (verdict) return verdict;
      }
    } catch (error) {
      console.error(`The request for ${request.request.url} could not be judged:`, error);
      return { fail: "Failed" };
    }
  }

  function carryOut(requestId: string, verdict: Verdict | undefined) {
    if (!verdict) return browser.send("Fetch.continueRequest", { requestId });
    if ("fail" in verdict) {
      return browser.send("Fetch.failRequest", { requestId, errorReason: verdict.fail });
    }
    return "fulfill" in verdict
      ? browser.send("Fetch.fulfillRequest", { requestId, ...verdict.fulfill })
      : browser.send("Fetch.continueResponse", { requestId, ...verdict.changeResponse });
  }

  browser.events.on("Fetch.requestPaused", async (request) => {
    await carryOut(request.requestId, await judge(request)).catch(ignoreGone);
  });

  return {
    /** Resolves, once the check is in force, with a function that removes it. */
    async add(check: Check) {
      checks.add(check);
      await update();
      return async () => {
        checks.delete(check);
        await update();
      };
    },
  };
}
