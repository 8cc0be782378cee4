// `webContents.debugger`: a second session on the page's target, whose commands pass through.
import type { Debugger } from "electron";
import { raise } from "../api/events.ts";
import { apiEmitter } from "../api/objects.ts";
import type { Target } from "../chromium/browser.ts";
import { type CdpSession, ignoreGone, ProtocolError } from "../chromium/connection.ts";
import type { ContentsFeature, Page } from "./page.ts";

/** The parameters that the stand-in itself reads. */
type Params = Record<"x" | "y" | "width" | "height", number> &
  Partial<{ type: string; key: string; scale: number; enabled: boolean }>;

const MOUSE_EVENTS: Record<string, string> = {
  mousePressed: "mouseDown",
  mouseReleased: "mouseUp",
  mouseMoved: "mouseMove",
};

export const inProcessDebugger: ContentsFeature = (page) => {
  let attached: Promise<Map<string, CdpSession>> | undefined;

  /** Resolves to the sessions by the ids that the app knows: "" is the page's own. */
  async function attach({ id, browser }: Target) {
    const sessions = new Map<string, CdpSession>();
    function follow(name: string, sessionId: string) {
      const session = browser.connection.session(sessionId)!;
      sessions.set(name, session);
      session.events.on("Target.attachedToTarget", (child) =>
        follow(child.sessionId, child.sessionId),
      );
      session.events.on("Target.detachedFromTarget", (child) => sessions.delete(child.sessionId));
      session.events.on("*", (method, params) => raise(api, "message", {}, method, params, name));
    }
    const own = await browser.send("Target.attachToTarget", { targetId: id, flatten: true });
    follow("", own.sessionId);
    return sessions;
  }

  const api = apiEmitter<Debugger>("webContents.debugger", {
    isAttached: () => attached !== undefined && !page.isDestroyed,
    attach() {
      if (attached) throw new Error("Debugger is already attached to the target");
      attached = page.ready.then(attach);
      attached.catch(ignoreGone);
    },
    async sendCommand(method, params = {}, sessionId = "") {
      if (!attached) throw new Error("No target available");
      const session = (await attached).get(sessionId);
      if (!session || page.isDestroyed) throw new ProtocolError("Session with given id not found.");
      if (method === "Emulation.setDeviceMetricsOverride") return emulate(page, params);
      // The session that has set the metrics pictures the whole layout, at its full size.
      if (method === "Page.captureScreenshot" && sessionId === "") return page.send(method, params);
      const send = session.send as (method: string, params: object) => Promise<object>;
      return send(method, observed(page, method, params, sessionId === ""));
    },
  });
  return { debugger: api };
};

/** Chromium keeps only the metrics of the last session that set them, so they go through ours. */
async function emulate(page: Page, { width, height, scale = 1 }: Params) {
  page.emulated = { width, height, scale };
  const commands: Promise<unknown>[] = [];
  page.signals.emit("layout-wanted", commands);
  page.signals.emit("resized");
  await Promise.all(commands);
  return {};
}

/** Does what the real runtime does beside the command, and returns the parameters for Chromium. */
function observed(page: Page, method: string, params: Params, isMain: boolean): Params {
  const { type = "", key } = params;
  if (method === "Page.setInterceptFileChooserDialog") page.hasOwnChoosers = !!params.enabled;
  if (method === "Input.dispatchKeyEvent") raise(page.contents, "input-event", {}, { type, key });
  if (method !== "Input.dispatchMouseEvent" || !isMain) return params;
  raise(page.contents, "input-event", {}, { type: MOUSE_EVENTS[type] ?? type });
  return { ...params, x: params.x * page.pictureScale, y: params.y * page.pictureScale };
}
