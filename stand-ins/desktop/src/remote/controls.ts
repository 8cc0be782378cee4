// What a test can read from, answer and do to a running app. Each function here is a method of the
// control client, with JSON for arguments and results.
import type { WebFrameMain } from "electron";
import { raise } from "../api/events.ts";
import type { Emitting } from "../api/objects.ts";
import { apiObject } from "../api/objects.ts";
import { sendKey, sendMouse } from "../contents/input.ts";
import { isForeign } from "../contents/pages.ts";
import type { FaultName } from "../faults.ts";
import type { Runtime } from "../runtime.ts";
import type { PermissionQuestion } from "../session/permissions.ts";
import { askCertificate, type OfferedCertificate } from "../session/sign-ins.ts";
import type { Answer, Modifiers } from "./messages.ts";

const NO_MODIFIERS = { alt: false, control: false, meta: false, shift: false };

export type Controls = ReturnType<typeof createControls>;
export type WindowAction = "focus" | "close" | "minimize" | "maximize" | "full-screen" | "windowed";

export function createControls(runtime: Runtime, isViewed: () => Promise<boolean>) {
  const { app, shown, windows, pages, electron } = runtime;

  function pageOf(pageId: number) {
    const page = pages.byId(pageId);
    if (!page) throw new Error(`There is no page ${pageId}.`);
    return page;
  }

  return {
    /** Everything that was shown, opened, trashed or recorded, oldest first. */
    shown: () => [...shown.list()],
    /** In a headless run, keeps message boxes and pickers open until `answer` is called. */
    holdDialogs: (hold = true) => shown.holdDialogs(hold),
    /** For a caller that plays the member's browser: until the release, addresses open nowhere. */
    holdAddresses: shown.holdAddresses,
    heldAddresses: () => shown.heldAddresses() ?? [],
    releaseAddresses: shown.releaseAddresses,
    /** An empty answer cancels. */
    answer(id: number, answer: Answer = {}) {
      const entry = shown.list().find((candidate) => candidate.id === id);
      const { button } = answer;
      if (entry?.kind === "message-box" && button !== undefined) {
        const exists = entry.buttons.some((label, index) => button === label || button === index);
        if (!exists) throw new Error(`The message box has no button ${JSON.stringify(button)}.`);
      }
      shown.answer(id, answer);
    },

    windows: windows.states,
    /** Every page that exists, also one that is in no window. */
    pages: () => pages.all().map(({ id, url }) => ({ pageId: id, url })),
    /** Does to a window what a member can do with its frame. */
    actOnWindow(id: number, action: WindowAction) {
      const window = windows.byId(id)?.window;
      if (!window) throw new Error(`There is no window ${id}.`);
      if (action === "full-screen" || action === "windowed") {
        window.setFullScreen(action === "full-screen");
      } else window[action === "focus" ? "show" : action]();
    },
    menu: runtime.menus.entries,
    clickMenu: (...labels: string[]) => runtime.menus.click(labels),
    clipboardText: () => electron.clipboard.readText(),

    /** Runs code in any page, also one whose Chromium has no debugging port. */
    evaluate: (pageId: number, code: string): Promise<unknown> =>
      pageOf(pageId).contents.executeJavaScript(code, true),
    /** A picture of any page, as a PNG file in base64. */
    async picture(pageId: number) {
      return (await pageOf(pageId).contents.capturePage()).toPNG().toString("base64");
    },
    /** Whether somebody has the app open in the viewer. */
    isViewed,
    crashPage: (pageId: number) => pageOf(pageId).contents.forcefullyCrashRenderer(),
    /** Clicks as a member does, at a point in the pixels of the page's window or view. */
    async click(
      pageId: number,
      point: { x: number; y: number },
      button: "left" | "right" = "left",
    ) {
      const page = pageOf(pageId);
      const press = { ...NO_MODIFIERS, ...point, button: button === "left" ? 0 : 2, clickCount: 1 };
      windows.focusPage(page);
      await sendMouse(page, { ...press, type: "mouseDown", buttons: button === "left" ? 1 : 2 });
      await sendMouse(page, { ...press, type: "mouseUp", buttons: 0 });
    },
    /** Presses a key that types nothing, such as a shortcut. */
    async pressKey(pageId: number, key: string, modifiers: Partial<Modifiers> = {}) {
      const press = {
        ...NO_MODIFIERS,
        ...modifiers,
        key,
        code: key,
        keyCode: 0,
        isAutoRepeat: false,
      };
      const page = pageOf(pageId);
      for (const type of ["keyDown", "keyUp"] as const) await sendKey(page, { ...press, type });
    },
    /** A site asks for a client certificate. Resolves to the fingerprint that is sent, or null. */
    askCertificate: (pageId: number, url: string, offered: OfferedCertificate[]) =>
      askCertificate(pageOf(pageId), url, offered),
    askPermission: (pageId: number, question: PermissionQuestion) =>
      runtime.permissions.isAllowed(pageOf(pageId), question),
    /** Calls a channel as an embedded frame of the page would, if it had a bridge script. */
    invokeFromFrame(pageId: number, channel: string, ...args: unknown[]) {
      const page = pageOf(pageId);
      const { mainFrame } = page.contents;
      const members = { url: page.url, parent: mainFrame, top: mainFrame };
      const frame = apiObject<WebFrameMain>("WebFrameMain", members);
      return runtime.ipc.invoke({ page, frame }, channel, args);
    },
    /** For the rest of the run, what pages send is only noted, and a request's result is null. */
    divertMessages: runtime.ipc.divertMessages,
    /** The messages that were diverted since the last call. */
    takeDivertedMessages: runtime.ipc.takeDivertedMessages,
    /** Sends a message to a page as the app would. */
    sendToPage: (pageId: number, channel: string, payload: unknown) =>
      pageOf(pageId).contents.send(channel, payload),

    resume: () => void raise(electron.powerMonitor as Emitting<object>, "resume"),
    activate: () => void raise(app, "activate", {}, windows.focused() !== undefined),
    openUrl: (url: string) => void raise(app, "open-url", {}, url),
    secondStart: (...args: string[]) =>
      void raise(app, "second-instance", {}, [process.execPath, ...args], process.cwd()),
    /** The member logs off: every window hears it, and no quit event follows. */
    endSession() {
      for (const { window, page } of windows.all()) {
        if (!isForeign(page)) raise(window, "session-end", { reasons: ["logoff"] });
      }
    },
    quit: () => void setImmediate(() => app.quit()),

    setFaults: (...names: FaultName[]) => runtime.faults.set(names),
    setSystemDark: runtime.theme.setSystemDark,
    setSystemProxy: runtime.network.setSystemProxy,
  };
}
