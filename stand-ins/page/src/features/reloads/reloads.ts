// Asks the server what changed that the engine must reload to see.
import { useRef } from "react";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useRepeat } from "../../app/hooks.ts";

/**
 * Polls the events of the usual project, with one cursor for each project, and requests an engine
 * reload when an answer holds items.
 */
const EVERY_MS = 3000;

export const reloads: Feature = { duties: [useReloadEvents] };

function useReloadEvents() {
  const { server, projects, engineReloads, notices } = useApp();
  const cursors = useRef(new Map<string, number>());
  useRepeat(async () => {
    const project = projects.usual();
    if (!project) return;
    const cursor = cursors.current.get(project.id);
    // Compared with undefined because 0 is a cursor too. A project's first poll has none and sends
    // check=skills.
    const query = cursor === undefined ? "check=skills" : `since=${cursor}`;
    const answer = await server.askIn<{ items: unknown[]; cursor: number }>(
      project.id,
      `GET /events?${query}`,
    );
    // Kept per project, so switching projects and back goes on from the old place.
    cursors.current.set(project.id, answer.cursor);
    if (answer.items.length > 0) engineReloads.request().catch(notices.fail);
  }, EVERY_MS);
}
