// Published artifacts beside the chat. The window's page owns the tabs; the shell holds a native view
// for each, which shows the console's viewer with a console session of its own.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { ArtifactOpenAnswer } from "@ombrelay/types/desktop/artifact-views";
import type { WebContents } from "electron";
import type { Push } from "../bridge/push.ts";
import { isArtifactId } from "../cloud/artifact-id.ts";
import {
  type ArtifactLink,
  consoleArtifactUrl,
  isArtifactContentUrl,
  parseConsoleArtifactLink,
} from "./console-links.ts";
import { createPartitions, type PartitionNeeds } from "./partitions.ts";
import type { ViewRecord } from "./view-record.ts";
import { createViewStore, type StoreNeeds } from "./view-store.ts";

/** The console ends a session after an hour. */
const SESSION_REUSE_MS = 45 * 60_000;
/** A refusal sooner after entering is no ended session: loading anew would only repeat it. */
const EXPIRED_MIN_AGE_MS = 60_000;

export type ViewNeeds = StoreNeeds & PartitionNeeds & { sendToMainWindow(...push: Push): void };
export type ArtifactViews = ReturnType<typeof createPublishedArtifactViews>;

type Opening = { answer: Promise<ArtifactOpenAnswer>; controller: AbortController };

const refusal = (code: string): ArtifactOpenAnswer => ({ ok: false, code });

export function createPublishedArtifactViews(needs: ViewNeeds) {
  const { nowWithSleep, getConsoleOrigin } = needs;
  const store = createViewStore({ ...needs, reload });
  const partitions = createPartitions({ ...needs, onUnauthorized: noticeExpiry });
  const opening = new Map<string, Opening>();

  function noticeExpiry(id: string, url: string) {
    const record = store.liveRecord(id);
    // A refusal during a new entry is the old page's.
    if (!record || record.expired || opening.has(id)) return;
    if (!isArtifactContentUrl(url, record.origin, id)) return;
    if (nowWithSleep() - record.enteredAt >= EXPIRED_MIN_AGE_MS) expire(record);
  }

  /** The tab then opens its view again, which loads it anew. */
  function expire(record: ViewRecord) {
    record.expired = true;
    store.pushState({ id: record.id, state: "expired" });
  }

  const hasSession = ({ expired, enteredAt }: ViewRecord) =>
    !expired && nowWithSleep() - enteredAt < SESSION_REUSE_MS;

  /** For the member's key. Without its session the page would stay as it is, and nobody would be told. */
  function reload(id: string) {
    const record = store.liveRecord(id);
    if (record && hasSession(record)) record.page.reload();
    else if (record) expire(record);
  }

  function reusableRecord(id: string, origin: string) {
    const record = store.liveRecord(id);
    return record?.origin === origin ? record : undefined;
  }

  async function enterAndLoad(link: ArtifactLink, origin: string, signal: AbortSignal) {
    const { id } = link;
    await partitions.enter(id, signal);
    signal.throwIfAborted();
    const reused = reusableRecord(id, origin);
    if (!reused) store.end(id);
    const record = reused ?? store.create(id, origin);
    record.sessionEnded = record.unresponsive = false;

    const isReady = await loadViewer(record.page, consoleArtifactUrl(origin, link));
    signal.throwIfAborted();
    if (!isReady) {
      // The next open of a view that stays must load it again.
      if (reused) record.expired = true;
      else store.end(id);
      return refusal(record.sessionEnded ? "session_ended" : "load_failed");
    }
    record.enteredAt = nowWithSleep();
    record.expired = false;
    return openedAnswer(record);
  }

  /** Gets the view ready without showing it. Never throws. */
  async function open(input: unknown): Promise<ArtifactOpenAnswer> {
    const { id, name, refresh } = fieldsOf(input);
    if (!isArtifactId(id)) return refusal("invalid_artifact");
    const origin = getConsoleOrigin();
    if (!origin) return refusal("console_unconfigured");
    const underWay = opening.get(id);
    if (underWay) return underWay.answer;
    const record = reusableRecord(id, origin);
    if (record && hasSession(record) && refresh !== true) return openedAnswer(record);

    const controller = new AbortController();
    const { signal } = controller;
    const work = enterAndLoad({ id, name: nonBlank(name) ?? null }, origin, signal);
    const answer = firstOf<ArtifactOpenAnswer, never>(work, { signal })
      .catch((error) => refusal((!signal.aborted && errorCodeOf(error)) || "open_failed"))
      .finally(() => signal.aborted || opening.delete(id));
    opening.set(id, { answer, controller });
    return answer;
  }

  /** Also gives up an open that is under way, whose view would have no tab. */
  function end(id: string, how?: { atOnce: boolean }): boolean {
    opening.get(id)?.controller.abort();
    opening.delete(id);
    return store.end(id, how);
  }

  function destroy(isMeant: (id: string) => boolean = () => true) {
    for (const id of [...opening.keys(), ...store.ids()].filter(isMeant)) end(id);
  }

  function takeRefusedPopup(id: string): string | undefined {
    const record = store.liveRecord(id);
    const url = record?.refusedPopup?.url;
    if (record) record.refusedPopup = undefined;
    return url;
  }

  return {
    ...store.placing,
    open,
    close: (id: string) => void end(id),
    /** The member has published the page again, or has withdrawn it. */
    noteChange(id: string) {
      const record = store.liveRecord(id);
      if (record) expire(record);
    },
    /** Another organisation was chosen, perhaps the one in which a refused page is published. */
    retryRefused() {
      for (const record of store.ids().map(store.liveRecord)) {
        if (record?.refused) expire(record);
      }
    },
    stop: (id: string) => end(id, { atOnce: true }),
    destroy: () => destroy(),

    openRefusedPopup(id: string): boolean {
      const url = takeRefusedPopup(id);
      if (url) needs.openExternal(url);
      return url !== undefined;
    },
    dismissRefusedPopup: (id: string) => takeRefusedPopup(id) !== undefined,

    /**
     * The page's tabs hold the views, which without it would stay painted over the chat. What another
     * window shows stays there.
     */
    followAppPage(page: WebContents, windowName: string) {
      const endOwn = () => destroy((id) => !store.placing.isShownBeside(windowName, id));
      page.on("did-navigate", endOwn);
      page.on("render-process-gone", endOwn);
    },

    /** At sign-out. Rejects when a partition can't be cleared. */
    endSession() {
      destroy();
      return partitions.clearAtSignOut();
    },

    /** Returns true for an artifact's link, which the window then opens in its side panel. */
    handleLink(url: string): boolean {
      const link = parseConsoleArtifactLink(url, getConsoleOrigin());
      if (link) needs.sendToMainWindow("ombrelay:published-artifact:open-requested", link);
      return link !== null;
    },
  };
}

/** Includes the view's state, since a tab that was not open has missed the pushes about it. */
const openedAnswer = ({ unresponsive, refusedPopup }: ViewRecord): ArtifactOpenAnswer => ({
  ok: true,
  ...(unresponsive && { unresponsive }),
  ...(refusedPopup && { popupRefused: { host: refusedPopup.host } }),
});

/**
 * Resolves with whether the viewer's own document is there. The load also waits for the artifact's
 * frame, and never ends when that page loops while it is parsed.
 */
function loadViewer(page: WebContents, url: string): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const ready = () => resolve(true);
  page.once("dom-ready", ready);
  page.loadURL(url).then(ready, () => resolve(false));
  return promise.finally(() => page.off("dom-ready", ready));
}
