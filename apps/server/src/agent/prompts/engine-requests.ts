// How the engine's model requests are told apart, by whoever makes, watches or changes them.

/** The chat a model call belongs to; absent outside a chat. */
export const BRIVANE_SESSION_HEADER = "x-ombrelay-session";
/** The engine's agent that makes the call, percent-encoded. */
export const BRIVANE_AGENT_HEADER = "x-ombrelay-agent";

/** Begins the facts that the engine writes behind an agent's prompt, and into no other request. */
export const ENGINE_ENVIRONMENT_START =
  "Here is some useful information about the environment you are running in:\n<env>";
