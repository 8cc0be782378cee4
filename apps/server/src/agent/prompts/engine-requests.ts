// The marks by which plugins and the model proxy tell the engine's model requests apart.

/** The chat a model call belongs to; absent outside a chat. */
export const BRIVANE_SESSION_HEADER = "x-ombrelay-session";
/** The engine's agent that makes the call, percent-encoded. */
export const BRIVANE_AGENT_HEADER = "x-ombrelay-agent";

/**
 * Starts the environment block, which the engine appends to an agent's prompt and to no other
 * request.
 */
export const ENGINE_ENVIRONMENT_START =
  "Here is some useful information about the environment you are running in:\n<env>";
