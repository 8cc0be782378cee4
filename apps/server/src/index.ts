// The package's face, for programs that run the server inside their own process.
export { resolveServerConfig } from "./start/configuration.ts";
export { startEmbeddedServer } from "./start/embedded.ts";
export { startServer } from "./start/server.ts";
