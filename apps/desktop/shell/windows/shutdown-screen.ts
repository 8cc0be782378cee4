// What every app window shows while the quit waits for the server and the engine.
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import type { Language } from "@ombrelay/types/languages";
import type { BrowserWindow } from "electron";
import type { OwnPages } from "./own-pages.ts";

const { displayName } = APP_IDENTITY;

/**
 * Keyed by `Language`, so a language added there doesn't compile until it has its words here, and
 * the lookup needs no fallback.
 */
const WORDS: Record<Language, { title: string; text: string }> = {
  en: {
    title: `Stopping ${displayName} services`,
    text: "Closing local workers and background services...",
  },
  sv: {
    title: `Stoppar tjänsterna i ${displayName}`,
    text: "Stänger lokala processer och bakgrundstjänster...",
  },
  da: {
    title: `Stopper tjenesterne i ${displayName}`,
    text: "Lukker lokale processer og baggrundstjenester...",
  },
  nb: {
    title: `Stopper tjenestene i ${displayName}`,
    text: "Lukker lokale prosesser og bakgrunnstjenester...",
  },
  fi: {
    title: `Pysäytetään palvelut: ${displayName}`,
    text: "Suljetaan paikalliset prosessit ja taustapalvelut...",
  },
};

/**
 * The page carries its styles in itself and needs no script or other file, so it can still be
 * drawn while the services behind the app are stopping.
 */
function shutdownPage(language: Language): string {
  const { title, text } = WORDS[language];
  return `<!doctype html>
<html lang="${language}">
<title>${title}</title>
<style>
  body { margin: 0; height: 100vh; display: grid; place-content: center; justify-items: center;
    gap: 12px; background: #1c1418; color: #fbf7f2; font: 14px system-ui, sans-serif; text-align: center }
  div { width: 24px; height: 24px; border: 2px solid #6b5f63; border-top-color: #fbf7f2;
    border-radius: 50%; animation: spin 1s linear infinite }
  h1, p { margin: 0 }
  h1 { font-size: 16px; font-weight: 600 }
  p { color: #978a90 }
  @keyframes spin { to { rotate: 1turn } }
</style>
<div role="progressbar" aria-labelledby="title"></div>
<h1 id="title">${title}</h1>
<p>${text}</p>
</html>`;
}

/**
 * Never rejects: whatever fails in here is swallowed, so one window that is already gone can't
 * break off a quit that waits for this.
 */
export async function showShutdownScreenIn(
  window: BrowserWindow,
  { loadMainWindowPage }: Pick<OwnPages, "loadMainWindowPage">,
  language: Language,
) {
  try {
    window.show();
    // The colours contain "#", which would end the document there and start a fragment if it
    // weren't encoded. Encoding also leaves no "#/" in the address, so `routeOf` finds no route in
    // it.
    const page = encodeURIComponent(shutdownPage(language));
    await loadMainWindowPage(`data:text/html;charset=utf-8,${page}`, window);
  } catch {
    // A quick shutdown closes the window before the page has loaded.
  }
}
