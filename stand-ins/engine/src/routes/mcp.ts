import { z } from "zod";
import type { Engine } from "../engine.ts";
import { Failure, messageOf } from "../http/failure.ts";
import { readShape } from "../http/queries.ts";
import type { Route } from "../http/routing.ts";

const common = { enabled: z.boolean().optional(), timeout: z.number().positive().optional() };
const texts = z.record(z.string(), z.string()).optional();
const entryShape = z.object({
  name: z.string().min(1),
  config: z.discriminatedUnion("type", [
    z.object({
      type: z.literal("local"),
      command: z.array(z.string()).min(1),
      environment: texts,
      ...common,
    }),
    z.object({
      type: z.literal("remote"),
      url: z.url(),
      headers: texts,
      oauth: z
        .union([
          z.literal(false),
          z.object({
            clientId: z.string().optional(),
            clientSecret: z.string().optional(),
            scope: z.string().optional(),
          }),
        ])
        .optional(),
      ...common,
    }),
  ]),
});

export function mcpRoutes({ instances, mcpCredentials, mcpSignIns }: Engine): Route[] {
  return [
    ["GET", "/mcp", ({ directory }) => instances.of(directory).mcp.status()],
    [
      "POST",
      "/mcp",
      async ({ directory, body }) => {
        const { name, config } = readShape(entryShape, await body());
        return { [name]: await instances.of(directory).mcp.add(name, config) };
      },
    ],
    [
      "POST",
      "/mcp/:/connect",
      async ({ directory, param }) => {
        if (await instances.of(directory).mcp.connect(param(0))) return true;
        throw new Failure(404, "NotFoundError", `There is no MCP server "${param(0)}".`);
      },
    ],
    [
      "POST",
      "/mcp/:/auth",
      async ({ directory, param }) => {
        const server = param(0);
        const { mcp } = instances.of(directory);
        await mcp.status(); // makes the configuration's servers known
        const config = mcp.configOf(server);
        if (!config) throw new Failure(404, "NotFoundError", `There is no MCP server "${server}".`);
        if (config.type !== "remote" || config.oauth === false) {
          throw new Failure(400, "BadRequestError", `"${server}" has no sign-in.`);
        }
        // The folder may be reloaded while the member is in the browser, so it is looked up again.
        const begun = mcpSignIns.begin(server, config, {
          connect: () => instances.of(directory).mcp.connect(server),
          wordPage: async (error, words) =>
            (await instances.of(directory).plugins).trigger("oauth.page", { server, error }, words),
        });
        const authorizeUrl = await begun.catch((error: unknown) => {
          throw new Failure(
            400,
            "BadRequestError",
            `The sign-in at "${server}" couldn't begin: ${messageOf(error)}`,
          );
        });
        return { authorizeUrl };
      },
    ],
    [
      "DELETE",
      "/mcp/:/auth",
      ({ param }) => {
        if (mcpCredentials.remove(param(0))) return true;
        throw new Failure(404, "NotFoundError", `There is no sign-in at "${param(0)}".`);
      },
    ],
    [
      "POST",
      "/mcp/:/disconnect",
      async ({ directory, param }) => {
        await instances.of(directory).mcp.disconnect(param(0));
      },
    ],
  ];
}
