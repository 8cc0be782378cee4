/** What a window asks of a folder, and the questions that have a plain answer here. */
import { relative, sep } from "node:path";
import type { Engine } from "../engine.ts";
import { numberIn } from "../http/queries.ts";
import type { Route } from "../http/routing.ts";
import { filesBelow } from "../tools/walk.ts";

const USUAL_LIMIT = 100;

export function fileRoutes({ instances }: Engine): Route[] {
  return [
    [
      "GET",
      "/find/file",
      async ({ directory, query }) => {
        const wanted = (query.get("query") ?? "").toLowerCase();
        const limit = numberIn(query, "limit") ?? USUAL_LIMIT;
        const found: string[] = [];
        for await (const file of filesBelow(directory)) {
          if (found.length >= limit) break;
          const path = relative(directory, file).split(sep).join("/");
          if (path.toLowerCase().includes(wanted)) found.push(path);
        }
        return found;
      },
    ],
    [
      "GET",
      "/project/current",
      ({ directory }) => {
        const { worktree } = instances.of(directory);
        return { id: worktree === "/" ? "global" : worktree, worktree };
      },
    ],
    ...["/project", "/find", "/find/symbol", "/file", "/file/status", "/lsp", "/formatter"].map(
      (path): Route => ["GET", path, () => []],
    ),
    ...["/vcs", "/provider/auth"].map((path): Route => ["GET", path, () => ({})]),
    ["POST", "/log", () => true],
  ];
}
