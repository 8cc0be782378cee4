import { z } from "zod";
import type { Engine } from "../engine.ts";
import { Failure } from "../http/failure.ts";
import { readShape } from "../http/queries.ts";
import type { Route } from "../http/routing.ts";

const askedShape = z.object({
  command: z.string().optional(),
  args: z.array(z.string()).optional(),
  cwd: z.string().optional(),
  title: z.string().optional(),
  env: z.record(z.string(), z.string()).optional(),
});
const changesShape = z.object({
  title: z.string().optional(),
  size: z.object({ rows: z.int().positive(), cols: z.int().positive() }).optional(),
});

export function terminalRoutes({ terminals, instances }: Engine): Route[] {
  const there = <Value>(value: Value | undefined | false) => {
    if (value) return value;
    throw new Failure(404, "NotFoundError", "There is no such terminal, or it has ended.");
  };

  return [
    ["GET", "/pty", () => terminals.list()],
    [
      "POST",
      "/pty",
      async ({ directory, body }) => {
        const asked = readShape(askedShape, await body());
        const cwd = asked.cwd ?? directory;
        const own = await instances.of(directory).shellEnvironment({ cwd });
        return terminals.create({ ...asked, cwd, env: { ...own, ...asked.env } });
      },
    ],
    ["GET", "/pty/:", ({ param }) => there(terminals.get(param(0)))],
    ["DELETE", "/pty/:", async ({ param }) => there(await terminals.remove(param(0)))],
    [
      "*",
      "/pty/:",
      async ({ param, body }) =>
        there(terminals.update(param(0), readShape(changesShape, await body()))),
    ],
  ];
}
