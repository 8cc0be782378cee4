// The defaults for settings that command line, environment and `server.json` leave unset.

export const DEFAULT_HOST = "127.0.0.1";
export const DEFAULT_PORT = 8787;
/** How long a write waits for its approval. */
export const DEFAULT_TIMEOUT_MS = 30_000;
export const DEFAULT_LOG_FORMAT = "pretty";
export const DEFAULT_LOG_REQUESTS = true;
/** The packaged window needs no CORS; whoever serves a page from elsewhere names its origin. */
export const getDefaultCorsOrigins = (): string[] => [];
