// What the views of a project's files share.
import { useEffect, useEffectEvent } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";

export type ProjectFile = { projectId: string; path: string };

export const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1);

export function openFile({ panel }: App, file: ProjectFile) {
  const id = `file:${file.projectId}/${file.path}`;
  panel.open({ id, kind: "file", title: nameOf(file.path), data: file });
}

/** Calls `refresh` when the view comes forward, and while it is there after each of the agent's turns. */
export function useRefresh(shown: boolean, refresh: () => unknown) {
  const { events } = useApp();
  const run = useEffectEvent(refresh);
  useEffect(() => {
    if (!shown) return;
    run();
    return events.subscribe(({ type }) => type === "session.idle" && run());
  }, [events, shown]);
}
