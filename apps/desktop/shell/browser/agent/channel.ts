// The connection to one tab, over the web view's in-process debugger: how a command is sent,
// refused or cut short, how the tab is laid out, and whether the agent or the member has it.

import { firstOf } from "@ombrelay/foundation/async/first-of";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import type { WebContents } from "electron";
import type { BrowserPanel } from "../panel/panel.ts";
import type { PageDialog } from "../panel/tab.ts";
import { SITE_ASKS_THE_MEMBER } from "../site-questions.ts";
import { failureForAgent, TAB_CLOSED } from "../tab-failure.ts";
import { pageWords } from "./page-words.ts";

const DEBUGGER_PROTOCOL = "1.3";
const COMMAND_TIMEOUT_MS = 15_000;
const MEMBERS_INPUT: ReadonlySet<string> = new Set([
  "mouseUp",
  "rawKeyDown",
  "keyDown",
  "touchEnd",
]);
const NOT_A_PANEL_TAB = "Only a tab of the built-in browser can be driven.";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** A frame of another site has a debugger session of its own. Undefined is the tab's own. */
export type SessionId = string | undefined;

export type ChannelNeeds = {
  panel: BrowserPanel;
  /** The app windows' pages hold the whole bridge object, and are never attached to. */
  mainWindowContents(): WebContents[];
};

export const askedSentence = ({ type, message }: PageDialog) =>
  `The page waits on its ${type} "${pageWords(message)}". Answer it with web_act dialog, accept true or false, before anything else in this tab.`;

export const within = <Value>(work: Promise<Value>, ms: number, what: string) =>
  firstOf(work, {
    ms,
    onTimeout(): never {
      throw new Error(
        `The browser tab did not answer ${what} in time. Its page may be busy: try again later, or close the tab with web_act and open the page anew.`,
      );
    },
  });

export type TabChannel = ReturnType<typeof createTabChannel>;

export function createTabChannel(page: WebContents, { panel, mainWindowContents }: ChannelNeeds) {
  /** From the tab's first layout on. `done` never rejects. */
  let layout: { scale: number; done: Promise<unknown> } | undefined;
  let inputsOnTheirWay = 0;
  /** Put aside while the agent has the tab, whose layout it would change. */
  let membersZoom: number | undefined;

  /** Those of the page and of its frames of other sites. */
  const sessions = new Set<SessionId>();
  let interceptsChoosers = false;

  const isOpen = () => !page.isDestroyed() && panel.ownsContents(page);

  function assertPanelTab() {
    if (mainWindowContents().includes(page)) throw new Error(NOT_A_PANEL_TAB);
    if (!isOpen()) throw new Error(TAB_CLOSED);
  }

  function refuseWhileDialog() {
    const dialog = panel.dialogOf(page);
    if (dialog) throw new Error(askedSentence(dialog));
  }

  function refuseWhileAsked() {
    refuseWhileDialog();
    if (panel.asksMember(page)) throw new Error(SITE_ASKS_THE_MEMBER);
  }

  function debuggerOf() {
    assertPanelTab();
    if (!page.debugger.isAttached()) {
      page.debugger.attach(DEBUGGER_PROTOCOL);
      followSession(undefined);
    }
    return page.debugger;
  }

  /**
   * Sends without waiting, even while a dialog is open: the page responds only once that has
   * closed.
   */
  function post(method: keyof Commands, params: object, sessionId: SessionId) {
    if (isOpen()) page.debugger.sendCommand(method, params, sessionId).catch(() => {});
  }

  function followSession(sessionId: SessionId) {
    sessions.add(sessionId);
    post("Page.enable", {}, sessionId);
    sendInterception(sessionId);
  }

  const sendInterception = (sessionId: SessionId) =>
    post("Page.setInterceptFileChooserDialog", { enabled: interceptsChoosers }, sessionId);

  /** On the agent's turn a file chooser is announced to the debugger; the member is shown it. */
  function interceptOnAgentsTurn() {
    const isAgentsTurn = !panel.isMembersTurn(page);
    if (interceptsChoosers === isAgentsTurn) return;
    interceptsChoosers = isAgentsTurn;
    sessions.forEach(sendInterception);
  }

  async function send<Method extends keyof Commands>(
    method: Method,
    params: NonNullable<Commands[Method]["paramsType"][0]> | Record<string, never>,
    sessionId?: SessionId,
    ms = COMMAND_TIMEOUT_MS,
  ): Promise<Commands[Method]["returnType"]> {
    await layout?.done;
    const attached = debuggerOf();
    refuseWhileAsked();
    // A page with an open dialog doesn't respond.
    const dialog = Promise.withResolvers<never>();
    const stopListening = panel.onDialog(page, (opened) => {
      dialog.reject(new Error(askedSentence(opened)));
    });
    const inputs = method.startsWith("Input.dispatch") ? 1 : 0;
    inputsOnTheirWay += inputs;
    try {
      const answer = attached.sendCommand(method, params, sessionId);
      return await within(Promise.race([answer, dialog.promise]), ms, method);
    } catch (cause) {
      // The debugger's own messages for a closed or crashed tab would tell the agent nothing.
      if (!isOpen()) throw new Error(TAB_CLOSED, { cause });
      // A page that is being left answers nothing, and its next site may have asked only now.
      if (panel.asksMember(page)) throw new Error(SITE_ASKS_THE_MEMBER, { cause });
      const failure = panel.failureOf(page);
      throw failure?.status === "crashed" ? new Error(failureForAgent(failure), { cause }) : cause;
    } finally {
      stopListening();
      inputsOnTheirWay -= inputs;
    }
  }

  /** Returns a function that removes the listener. */
  function on<Name extends keyof Events>(
    name: Name,
    listener: (params: Events[Name][0], sessionId: SessionId) => void,
  ) {
    const attached = debuggerOf();
    const onMessage = (
      _event: unknown,
      method: string,
      params: Events[Name][0],
      sessionId: string,
    ) => {
      if (method === name) listener(params, sessionId || undefined);
    };
    attached.on("message", onMessage);
    return () => void attached.off("message", onMessage);
  }

  function putZoomAside() {
    const level = page.getZoomLevel();
    if (level === 0) return;
    membersZoom = level;
    page.setZoomLevel(0);
  }

  function giveZoomBack() {
    if (membersZoom !== undefined) page.setZoomLevel(membersZoom);
    membersZoom = undefined;
  }

  /**
   * The agent gets a desktop's layout, drawn shrunk to the view's width; the member gets the view's
   * own size. That too is an override: clearing one would bring back the size it was set at.
   */
  function layOut() {
    if (!isOpen()) return;
    const { view, ...agents } = panel.viewportOf(page);
    const isAgents = !panel.isMembersTurn(page);
    const viewport = isAgents ? agents : { ...view, scale: 1 };
    if (isAgents) putZoomAside();
    else giveZoomBack();
    // 0 keeps the screen's density. With 1, clicks in a parked tab would be off by that density.
    const metrics = { ...viewport, deviceScaleFactor: 0, mobile: false };
    interceptOnAgentsTurn();
    const sent = debuggerOf().sendCommand("Emulation.setDeviceMetricsOverride", metrics);
    const done = firstOf(sent, { ms: COMMAND_TIMEOUT_MS }).catch(() => {});
    layout = { scale: viewport.scale, done };
  }

  /** Only a verb gives a tab its first layout. */
  const layOutAgain = () => void (layout && layOut());

  page.on("input-event", (_event, { type }) => {
    // The agent's own clicks and keys arrive as the same events.
    if (panel.isMembersTurn(page) || inputsOnTheirWay > 0 || !MEMBERS_INPUT.has(type)) return;
    panel.giveToMember(page);
    // At once, for the click may open a file chooser.
    interceptOnAgentsTurn();
    setImmediate(layOutAgain);
  });

  return {
    page,
    drawings: createJobQueue(),
    send,
    post,
    on,
    followSession,
    forgetSession: (sessionId: SessionId) => void sessions.delete(sessionId),
    assertPanelTab,
    refuseWhileDialog,
    refuseWhileAsked,
    layOut,
    layOutAgain,
    /** The factor at which the page is drawn. */
    scale: () => layout?.scale ?? 1,
  };
}
