import constants from "../constants.json" with { type: "json" };
import server from "../package.json" with { type: "json" };

export const SERVER_VERSION = server.version;

/** The engine version this server is built against. */
export const OPENCODE_VERSION = constants.opencodeVersion.replace(/^v/, "");
