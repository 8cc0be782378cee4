import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { resolve } from "node:path";
import type { Engine } from "../engine.ts";
import { Failure } from "../http/failure.ts";
import { flagIn, numberIn, textIn } from "../http/queries.ts";
import type { Route } from "../http/routing.ts";
import { readRules } from "../permissions/rules.ts";
import type { Session } from "../store/types.ts";
import { repositoryOf } from "../tools/paths.ts";
import { usualTitle } from "../turns/title.ts";

export function sessionRoutes({ sessions, events, runs, undo }: Engine): Route[] {
  function tell(type: string, info: Session) {
    events.publish(info.directory, type, { sessionID: info.id, info });
    return info;
  }

  return [
    [
      "GET",
      "/session",
      ({ directory, query }) =>
        sessions.list(directory, {
          roots: flagIn(query, "roots"),
          search: query.get("search") ?? undefined,
          start: numberIn(query, "start"),
          limit: numberIn(query, "limit"),
        }),
    ],
    [
      "POST",
      "/session",
      async ({ directory, body }) => {
        const asked = await body();
        const parentID = textIn(asked, "parentID");
        if (parentID) sessions.get(parentID);
        const title = textIn(asked, "title") || usualTitle();
        const permission = rulesIn(asked);
        return tell("session.created", sessions.create({ directory, title, parentID, permission }));
      },
    ],
    ["GET", "/session/status", ({ directory }) => runs.statuses(directory)],
    ["GET", "/session/:", ({ param }) => sessions.get(param(0))],
    ["GET", "/session/:/children", ({ param }) => sessions.children(sessions.get(param(0)).id)],
    ["GET", "/session/:/todo", ({ param }) => sessions.todos(sessions.get(param(0)).id)],
    [
      "DELETE",
      "/session/:",
      async ({ param }) => {
        const session = sessions.get(param(0));
        await remove(session);
      },
    ],
    [
      "*",
      "/session/:",
      async ({ param, body }) => {
        const asked = await body();
        const title = textIn(asked, "title");
        const added = rulesIn(asked);
        const { archived } = (asked.time ?? {}) as { archived?: unknown };
        const changed = sessions.update(param(0), ({ permission = [], time }) => ({
          ...(title && { title }),
          // Later rules win, so a caller's whole new list overrides its older ones.
          ...(added && { permission: [...permission, ...added] }),
          ...(typeof archived === "number" && { time: { ...time, archived } }),
        }));
        return tell("session.updated", changed);
      },
    ],
    // Callers use different paths for moving a session.
    [
      "POST",
      "/experimental/*",
      async ({ body }) => {
        const { sessionID, destination } = await body();
        const { directory } = (destination ?? {}) as { directory?: unknown };
        if (typeof sessionID !== "string" || typeof directory !== "string") {
          throw new Failure(404, "NotFoundError", "There is nothing of this kind.");
        }
        return move(sessions.get(sessionID), resolve(directory));
      },
    ],
  ];

  async function remove(session: Session) {
    await runs.abort(session.id);
    for (const child of sessions.children(session.id)) await remove(child);
    sessions.remove(session.id);
    tell("session.deleted", session);
  }

  async function move(session: Session, directory: string) {
    if (runs.isBusy(session.id)) throw new Failure(400, "BusyError", "The session is at work.");
    const to = await projectOf(directory);
    // A session may leave a folder that is gone.
    const from = existsSync(session.directory) ? await projectOf(session.directory) : to;
    if (from !== to) {
      const message = `The session belongs to another project than ${directory}.`;
      throw new Failure(400, "MoveSessionError", message);
    }
    undo.settle(session);
    undo.forget(session);
    const moved = sessions.update(session.id, () => ({ directory }));
    return tell("session.updated", moved);
  }
}

function rulesIn(body: Record<string, unknown>) {
  if (body.permission === undefined) return undefined;
  const rules = readRules(body.permission);
  if (!rules) throw new Failure(400, "BadRequestError", '"permission" must be a list of rules.');
  return rules;
}

/** A repository is a project of its own; all folders outside one are the same. */
async function projectOf(directory: string) {
  const real = await realpath(directory).catch((error) => {
    const message = `There is no folder ${directory}.`;
    throw new Failure(400, "MoveSessionError", message, { cause: error });
  });
  return repositoryOf(real) ?? "/";
}
