// The stand-in's side of one `webContents`: its Chromium target, and the state that the features
// of a page share. The app's calls are synchronous while the target comes later, so commands queue.
import { EventEmitter } from "node:events";
import type { WebContents, WebPreferences } from "electron";
import { apiEmitter, type Emitting } from "../api/objects.ts";
import type { Target } from "../chromium/browser.ts";
import { type CdpEvents, type CdpSession, ignoreGone, type Send } from "../chromium/connection.ts";
import type { Schemes } from "../session/schemes.ts";
import type { Partition } from "../session/sessions.ts";
import type { PageReport } from "./reports.ts";

/** One subject of a page. It listens to the page and returns its members of `WebContents`. */
export type ContentsFeature = (page: Page) => Partial<WebContents>;

type Signals = {
  /** The page has its target, which has not run yet. */
  attached: [Target];
  /** The main frame has a new document. */
  committed: [];
  painted: [];
  crashed: [];
  /** Chromium's page is gone, or the app has closed it. */
  closed: [];
  /** The page has unsaved text, and is not left. */
  kept: [];
  resized: [];
  /** Asks for the layout to be applied, and collects the commands that do it. */
  "layout-wanted": [commands: Promise<unknown>[]];
  /** A request for this address has become a download, which is announced on the next turn. */
  download: [url: string];
  /** The app asks for the keyboard to go to this page. */
  "focus-wanted": [];
  report: [PageReport];
};

type FrameEvents = { [Name in keyof CdpEvents]: [CdpEvents[Name][0], CdpSession] };
/** Sends its commands at once, without awaiting one before the next: a paused target answers none. */
type SetupStep = (session: CdpSession, isMain: boolean) => Promise<unknown>[];

export type Page = ReturnType<typeof createPage>;

export type PageOptions = {
  id: number;
  partition: Partition;
  schemes: Schemes;
  preferences: WebPreferences;
  target: Promise<Target>;
  /** True when another page has opened this one, which then has a document already. */
  isOpened: boolean;
};

export function createPage({ target: coming, ...options }: PageOptions) {
  const steps: SetupStep[] = [];
  const events = new EventEmitter<CdpEvents>();
  const frames = new EventEmitter<FrameEvents>();
  const signals = new EventEmitter<Signals>().setMaxListeners(0);

  async function setUp(session: CdpSession, isMain: boolean, { browser }: Target) {
    session.events.on("*", (method, params) => {
      if (isMain) (events as EventEmitter).emit(method, params);
      (frames as EventEmitter).emit(method, params, session);
    });
    session.events.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const child = browser.connection.session(sessionId)!;
      page.frameSessions.set(targetInfo.targetId, child);
      setUp(child, false, page.target!).catch(ignoreGone);
    });
    session.events.on("Target.detachedFromTarget", ({ sessionId, targetId = "" }) => {
      if (page.frameSessions.get(targetId)?.id === sessionId) page.frameSessions.delete(targetId);
    });
    await Promise.all([
      session.send("Page.enable", {}),
      session.send("Runtime.enable"),
      // A frame of another site runs in a process of its own, with a session of its own.
      session.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "iframe" }],
      }),
      ...steps.flatMap((step) => step(session, isMain)),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  frames.on("Page.frameAttached", ({ frameId }) => page.frameIds.add(frameId));

  const ready = coming.then(async (target) => {
    page.target = target;
    page.frameIds.add(target.id);
    signals.emit("attached", target);
    await setUp(target.session, true, target).catch(ignoreGone);
    return target;
  });
  ready.catch(ignoreGone);

  const page = {
    ...options,
    contents: apiEmitter<WebContents>("webContents") as Emitting<WebContents>,
    /** Protocol events of the main frame's session. */
    events,
    /** Protocol events of every session of the page, each with the session it came from. */
    frames,
    signals,
    ready,
    /** Set before the first protocol event. Its id is also the main frame's. */
    target: undefined as Target | undefined,
    send: (async (method, ...params) => (await ready).session.send(method, ...params)) as Send,
    /** Adds commands that each session of the page gets before it runs. */
    onSetUp: (step: SetupStep) => void steps.push(step),

    url: options.isOpened ? "about:blank" : "",
    size: { width: 800, height: 600 },
    zoom: 1,
    /** True while a viewer shows the page. */
    isViewed: false,
    /** Pixels of the page's picture for one CSS pixel. */
    pictureScale: 1,
    /** The layout that the app's debugger has set in place of the view's size, and its drawn scale. */
    emulated: undefined as { width: number; height: number; scale: number } | undefined,
    /** True once the app's debugger takes the page's file choosers. */
    hasOwnChoosers: false,
    /** The ids of all frames that the page has had, the main frame's included. */
    frameIds: new Set<string>(),
    /** By frame: the sessions of the frames that run in another process than their parent. */
    frameSessions: new Map<string, CdpSession>(),
    /** By frame: the id of its process, where that has been found out. */
    processIds: new Map<string, number>(),
    transparent: false,
    /** Where the pointer was last, in the page's pixels. */
    pointer: { x: 0, y: 0 },
    isFocused: false,
    /** True while a `loadURL` has not settled. */
    isLoadPending: false,
    /** True while an alert or a synchronous call keeps the page from answering. */
    isBlocked: false,
    trouble: undefined as "crashed" | "hanging" | undefined,
    isDestroyed: false,
  };
  return page;
}
