// One running Chromium: its pages ("targets"), who opened them, and its request gate.
import { patient } from "../patience.ts";
import { type CdpSession, ignoreGone } from "./connection.ts";
import { createGate } from "./gate.ts";
import { type ChromiumOptions, spawnChromium } from "./process.ts";

export type Browser = ReturnType<typeof spawnChromium> &
  Pick<CdpSession, "send" | "events"> & {
    gate: ReturnType<typeof createGate>;
    createTarget(browserContextId: string | undefined): Promise<Target>;
    /** Says what becomes of the next target that this opener makes; without `adopt` it is closed. */
    expectOpening(opening: Opening): void;
  };

/** A page of Chromium. It is paused until `Runtime.runIfWaitingForDebugger` is sent. */
export type Target = { id: string; browser: Browser; session: CdpSession };

/** A window that a page has asked for. Chromium makes its target whether it is allowed or not. */
type Opening = { openerId: string | undefined; adopt?: (target: Target) => void };

/** How long a target and the request that made it wait for each other. */
const MATCH_LIMIT_MS = 5000;

export function startBrowser(options: ChromiumOptions): Browser {
  const chromium = spawnChromium(options);
  const { send, events } = chromium.connection.browser;
  const gate = createGate(chromium.connection.browser);
  const attached = new Map<string, CdpSession>();
  const creating = new Set<Promise<unknown>>();
  const own = new Set<string>();
  /** Resolves, for a target that a page opened, with whether it may load anything. */
  const admissions = new Map<string, Promise<boolean>>();
  const openings = new Set<Opening>();
  const waiting = new Map<(opening?: Opening) => void, string | undefined>();

  function openingOf(openerId: string | undefined): Promise<Opening | undefined> {
    const known = [...openings].find((opening) => opening.openerId === openerId);
    if (known) openings.delete(known);
    // With neither an opener nor a request, a test's own client has made the target.
    if (known || !openerId) return Promise.resolve(known);
    return new Promise((resolve) => {
      waiting.set(resolve, openerId);
      setTimeout(
        () => waiting.delete(resolve) && resolve({ openerId }),
        patient(MATCH_LIMIT_MS),
      ).unref();
    });
  }

  async function admit(target: Target, openerId: string | undefined): Promise<boolean> {
    // A target is announced before the command that made it returns its id.
    if (!openerId) await Promise.allSettled(creating);
    if (own.has(target.id)) return true;
    const opening = await openingOf(openerId);
    if (opening?.adopt) {
      opening.adopt(target);
      return true;
    }
    // Closing a target that is still paused would hang its opener.
    target.session
      .send("Runtime.runIfWaitingForDebugger")
      .then(() => opening && send("Target.closeTarget", { targetId: target.id }))
      .catch(ignoreGone);
    return !opening;
  }

  events.on("Target.attachedToTarget", ({ sessionId, targetInfo: { targetId, openerId } }) => {
    // A second session on a known target belongs to whoever attached it.
    if (attached.has(targetId)) return;
    const session = chromium.connection.session(sessionId)!;
    attached.set(targetId, session);
    admissions.set(targetId, admit({ id: targetId, browser, session }, openerId));
  });
  events.on("Target.detachedFromTarget", ({ sessionId, targetId = "" }) => {
    if (attached.get(targetId)?.id !== sessionId) return;
    attached.delete(targetId);
    own.delete(targetId);
    // Its first request may still be on its way to the gate.
    setTimeout(() => admissions.delete(targetId), patient(MATCH_LIMIT_MS)).unref();
  });

  const started = Promise.all([
    send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] }),
    send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page" }],
    }),
    gate.add({
      patterns: [{ resourceType: "Document" }],
      judge: async ({ frameId }) =>
        (await admissions.get(frameId)) === false ? { fail: "Aborted" } : undefined,
    }),
  ]).catch(ignoreGone);

  const browser: Browser = {
    ...chromium,
    send,
    events,
    gate,
    async createTarget(browserContextId) {
      await started;
      const creation = send("Target.createTarget", {
        url: "about:blank",
        browserContextId,
        newWindow: true,
      }).then(({ targetId }) => {
        own.add(targetId);
        return targetId;
      });
      creating.add(creation);
      const id = await creation.finally(() => creating.delete(creation));
      return { id, browser, session: attached.get(id)! };
    },
    expectOpening(opening) {
      const [deliver] = [...waiting].find(([, openerId]) => openerId === opening.openerId) ?? [];
      if (deliver) {
        waiting.delete(deliver);
        deliver(opening);
        return;
      }
      openings.add(opening);
      setTimeout(() => openings.delete(opening), patient(MATCH_LIMIT_MS)).unref();
    },
  };
  return browser;
}
