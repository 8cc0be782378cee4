import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import { connectControl, type Report, waitFor, waitLimitMs } from "desktop-stand-in";
import { chromium } from "playwright-core";

/** Connects to one run of the app. The connections end with that run. */
export async function connect({ debugging, control, viewer, home, userData, pid }: Report) {
  const connected = await connectPlaywright(debugging!);
  // Of several windows, the one found first may have its address but not yet its document.
  await connected.page.waitForFunction(`"${BRIDGE_GLOBAL}" in window`, null, { polling: 25 });
  return {
    ...connected,
    /** Reads and answers what lies outside the pages: menus, message boxes, notifications. */
    control: connectControl(control),
    viewer,
    home,
    userData,
    pid,
  };
}

export async function connectPlaywright(debugging: string) {
  // With its defaults Playwright would take over the downloads and force the light theme.
  const browser = await chromium.connectOverCDP(debugging, { noDefaults: true, isLocal: true });
  const context = browser.contexts()[0]!;
  context.setDefaultTimeout(waitLimitMs());
  // Without a listener it dismisses a page's dialogs before the app hears of them.
  context.on("dialog", () => {});

  const windows = () => context.pages().filter((page) => page.url().includes("/index.html"));
  return {
    /** The page of the app window that was found first, which needn't be the oldest one. */
    page: await waitFor("the app's page", () => windows()[0]),
    /** The pages of all app windows. */
    windows,
    context,
  };
}
