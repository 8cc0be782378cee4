/** Every route of the engine. The first match wins. */
import type { Engine } from "../engine.ts";
import type { Route } from "../http/routing.ts";
import { answerRoutes } from "./answers.ts";
import { eventRoutes } from "./events.ts";
import { fileRoutes } from "./files.ts";
import { mcpRoutes } from "./mcp.ts";
import { messageRoutes } from "./messages.ts";
import { sessionRoutes } from "./sessions.ts";
import { setupRoutes } from "./setup.ts";
import { terminalRoutes } from "./terminals.ts";

export const allRoutes = (engine: Engine): Route[] => [
  ...setupRoutes(engine),
  ...eventRoutes(engine),
  ...sessionRoutes(engine),
  ...messageRoutes(engine),
  ...answerRoutes(engine),
  ...mcpRoutes(engine),
  ...terminalRoutes(engine),
  ...fileRoutes(engine),
];
