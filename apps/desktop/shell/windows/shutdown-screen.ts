// What every app window shows while the quit waits for the server and the engine.
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import type { BrowserWindow } from "electron";
import type { OwnPages } from "./own-pages.ts";

const TITLE = `Stopping ${APP_IDENTITY.displayName} services`;

const PAGE = `<!doctype html>
<html lang="en">
<title>${TITLE}</title>
<style>
  body { margin: 0; height: 100vh; display: grid; place-content: center; justify-items: center;
    gap: 12px; background: #1c1418; color: #fbf7f2; font: 14px system-ui, sans-serif }
  div { width: 24px; height: 24px; border: 2px solid #6b5f63; border-top-color: #fbf7f2;
    border-radius: 50%; animation: spin 1s linear infinite }
  h1, p { margin: 0 }
  h1 { font-size: 16px; font-weight: 600 }
  p { color: #978a90 }
  @keyframes spin { to { rotate: 1turn } }
</style>
<div role="progressbar"></div>
<h1>${TITLE}</h1>
<p>Closing local workers and background services...</p>
</html>`;

export async function showShutdownScreenIn(
  window: BrowserWindow,
  { loadMainWindowPage }: Pick<OwnPages, "loadMainWindowPage">,
) {
  try {
    window.show();
    await loadMainWindowPage(`data:text/html;charset=utf-8,${encodeURIComponent(PAGE)}`, window);
  } catch {
    // A quick shutdown closes the window before the page has loaded.
  }
}
