// One artifact's view, with the guards on its page and the flags that they set.
import type { ArtifactViewState, RefusedPopup } from "@ombrelay/types/desktop/artifact-views";
import type { Input, WebContents, WebContentsView } from "electron";
import { createPopupGate, isClickOrKey, type PopupGate } from "../browser/popup-gate.ts";
import { isConsoleSignInUrl } from "./console-links.ts";
import {
  ARTIFACT_WEBRTC_IP_POLICY,
  decideFrameNavigation,
  decideWindowOpen,
} from "./view-policy.ts";

/** What a refused pop-up may still be offered as. */
const OFFERED_SCHEMES = ["http:", "https:", "mailto:"];

export type ViewRecord = {
  id: string;
  view: WebContentsView;
  /** Kept apart, because a view loses its `webContents` when they are destroyed. */
  page: WebContents;
  /** The console that the view was made for. */
  origin: string;
  enteredAt: number;
  /** During the current load, the console sent the top frame to its sign-in. */
  sessionEnded?: boolean;
  unresponsive?: boolean;
  /** The console refused the page's files as signed out. */
  expired?: boolean;
  /** The console said that it can't show the page, as to a member of another organisation. */
  refused?: boolean;
  /** The keyboard came in through the tab, so Escape gives it back. */
  keyboardIn?: boolean;
  refusedPopup?: RefusedPopup & { url: string };
};

type Needs = {
  now(): number;
  openExternal(url: string): unknown;
  /** False once the view was closed or replaced. Its events then reach no window. */
  isCurrent(): boolean;
  pushState(state: ArtifactViewState): void;
  returnKeyboard(): void;
};

export function guardView(record: ViewRecord, needs: Needs) {
  const { id, page } = record;
  const gate = createPopupGate(needs.now);
  page.setWebRTCIPHandlingPolicy(ARTIFACT_WEBRTC_IP_POLICY);
  guardPopups(record, gate, needs);
  guardNavigation(record, needs);
  followInput(record, gate, needs);

  const mark = (state: "unresponsive" | "responsive") => () => {
    if (!needs.isCurrent()) return;
    record.unresponsive = state === "unresponsive";
    needs.pushState({ id, state });
  };
  page.on("unresponsive", mark("unresponsive"));
  page.on("responsive", mark("responsive"));
}

function guardPopups(
  record: ViewRecord,
  gate: PopupGate,
  { openExternal, isCurrent, pushState }: Needs,
) {
  /** While one is held, later ones are dropped, so a page can't change what the offer opens. */
  function offer(url: string) {
    const { protocol, hostname } = new URL(url);
    if (record.refusedPopup || !OFFERED_SCHEMES.includes(protocol)) return;
    record.refusedPopup = { url, host: hostname || null };
    pushState({ id: record.id, state: "popup-refused", host: record.refusedPopup.host });
  }

  record.page.setWindowOpenHandler(({ url }) => {
    if (isCurrent() && decideWindowOpen({ url, consoleOrigin: record.origin }) === "external") {
      if (gate.take()) openExternal(url);
      else offer(url);
    }
    return { action: "deny" };
  });
  record.page.on("did-navigate", (_event, _url, status) => {
    record.refusedPopup = undefined;
    record.refused = status >= 400;
  });
}

type Navigation = { url: string; isMainFrame: boolean; preventDefault(): void };

function guardNavigation(record: ViewRecord, { openExternal, isCurrent }: Needs) {
  function guard(event: Navigation) {
    const { url, isMainFrame } = event;
    // From its sign-in the console would go on to the maker's, which the view may not reach.
    const isSignIn = isMainFrame && isConsoleSignInUrl(url, record.origin);
    if (isSignIn) record.sessionEnded = true;
    const consoleOrigin = record.origin;
    const verdict = isSignIn ? "deny" : decideFrameNavigation({ url, isMainFrame, consoleOrigin });
    if (verdict !== "allow") event.preventDefault();
    return verdict;
  }

  record.page.on("will-frame-navigate", (event) => {
    if (guard(event) === "external" && isCurrent()) openExternal(event.url);
  });
  // A redirect is the server's doing, and never opens the member's browser.
  record.page.on("will-redirect", guard);
}

function followInput(record: ViewRecord, gate: PopupGate, { isCurrent, returnKeyboard }: Needs) {
  record.page.on("before-input-event", (_event, input) => {
    if (isClickOrKey(input)) gate.input();
    // Tab never leaves the view, so Escape is the way back. The page still gets the key.
    if (!isCurrent() || !record.keyboardIn || !isPlainEscape(input)) return;
    record.keyboardIn = false;
    returnKeyboard();
  });
  record.page.on("before-mouse-event", (_event, mouse) => {
    if (!isClickOrKey(mouse)) return;
    gate.input();
    // After a click into the page, an Escape is meant for the page.
    record.keyboardIn = false;
  });
}

const isPlainEscape = ({ type, key, isComposing, shift, control, alt, meta }: Input) =>
  type === "keyDown" && key === "Escape" && !(isComposing || shift || control || alt || meta);
