// The package's public API, for programs that run the server inside their own process.

export { resolveServerConfig } from "./start/configuration.ts";
export {
  type EmbeddedServerHandle,
  type EmbeddedServerOptions,
  startEmbeddedServer,
} from "./start/embedded.ts";
export { startServer } from "./start/server.ts";
