// Reports that a screen opened or failed. The server drops a route that isn't one of its templates.
import type { App } from "../../app/app.ts";
import type { Route } from "../../app/routes.ts";
import { recordScreen } from "../../clients/records.ts";

function templateOf({ screen, projectId, chatId }: Route): string {
  return `${projectId ? "/workspace/:workspaceId" : ""}/${screen}${chatId ? "/:sessionId" : ""}`;
}

const shownTemplate = ({ account, route }: App) =>
  account.signIn.get()?.user ? templateOf(route.get()) : "/signin";

/** Takes the screen for ready at its next frame. */
export function recordOpened(app: App) {
  const began = performance.now();
  const route = shownTemplate(app);
  requestAnimationFrame(() =>
    recordScreen(app.server, { kind: "opened", route, readyMs: performance.now() - began }),
  );
}

export function recordFailure(app: App, kind: "error" | "crash", thrown: unknown) {
  const {
    name,
    message,
    stack = "",
  } = thrown instanceof Error ? thrown : { name: "NonError", message: "" };
  // A message may have lines that look like frames, so it is cut off by its length.
  const at = stack.indexOf(message);
  const frames = at < 0 ? [] : stack.slice(at + message.length).split("\n");
  recordScreen(app.server, { kind, type: name, frames, route: shownTemplate(app) });
}
