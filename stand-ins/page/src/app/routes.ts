// The addresses after "#". The shell makes and reads those of chats, so their form is fixed.

/** A chat, or without `chatId` a new one. Without `projectId` it belongs to no project. */
export type Place = { projectId?: string | undefined; chatId?: string | undefined };

export type Route = Place & {
  /** "start" before a place is chosen, "session" for a chat, else the name of a feature's screen. */
  screen: string;
  query: URLSearchParams;
};

export function parseRoute(hash: string): Route {
  const { pathname, searchParams: query } = new URL(`route://page/${hash.replace(/^#?\/*/, "")}`);
  const steps = pathname.split("/").filter(Boolean).map(decodeStep);
  const projectId = steps[0] === "workspace" ? steps.splice(0, 2)[1] : undefined;
  const [screen = projectId ? "session" : "start", id] = steps;
  return { screen, projectId, chatId: screen === "session" ? id : undefined, query };
}

export function chatPath({ projectId, chatId }: Place): string {
  const project = projectId ? `/workspace/${encodeURIComponent(projectId)}` : "";
  return chatId ? `${project}/session/${encodeURIComponent(chatId)}` : `${project}/session?new=1`;
}

export const settingsPath = (section?: string) =>
  section ? `/settings?${new URLSearchParams({ section })}` : "/settings";

function decodeStep(step: string) {
  try {
    return decodeURIComponent(step);
  } catch {
    return step; // a stray "%": it then names no project or chat
  }
}
