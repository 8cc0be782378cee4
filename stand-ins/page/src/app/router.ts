import { chatPath, type Place, parseRoute } from "./routes.ts";
import { createStore } from "./store.ts";

export function createRouter() {
  // Read once: the shell saves the route, and a reload or the next start is no extra window.
  const openedAsExtra = parseRoute(location.hash).query.get("extra") === "1";
  if (openedAsExtra) location.replace(location.hash.replace(/[?&]extra=1$|extra=1&/, ""));

  const route = createStore(parseRoute(location.hash));
  /** The chat on screen, or the last one while another screen is shown. */
  const place = createStore<Place>({});
  let shownHash: string | undefined;

  function follow() {
    if (location.hash === shownHash) return;
    shownHash = location.hash;
    const next = parseRoute(shownHash);
    if (next.screen === "session") place.set({ projectId: next.projectId, chatId: next.chatId });
    route.set(next);
  }
  follow();
  window.addEventListener("hashchange", follow);

  function navigate(path: string, { replace = false } = {}) {
    if (replace) location.replace(`#${path}`);
    else location.hash = path;
    follow(); // the event comes a moment later
  }

  const openChat = (to: Place, options?: { replace: boolean }) => navigate(chatPath(to), options);
  return { route, place, openedAsExtra, navigate, openChat };
}
