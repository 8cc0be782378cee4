// Asks the server what changed that the engine must reload to see.
import { useRef } from "react";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useRepeat } from "../../app/hooks.ts";

const EVERY_MS = 3000;

export const reloads: Feature = { duties: [useReloadEvents] };

function useReloadEvents() {
  const { server, projects, engineReloads, notices } = useApp();
  const cursor = useRef<number>(undefined);
  useRepeat(async () => {
    const project = projects.usual();
    if (!project) return;
    const query = cursor.current === undefined ? "check=skills" : `since=${cursor.current}`;
    const answer = await server.askIn<{ items: unknown[]; cursor: number }>(
      project.id,
      `GET /events?${query}`,
    );
    cursor.current = answer.cursor;
    if (answer.items.length > 0) engineReloads.request().catch(notices.fail);
  }, EVERY_MS);
}
