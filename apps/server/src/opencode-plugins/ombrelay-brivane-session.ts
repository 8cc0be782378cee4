// Tags each model call with its chat and its agent. The model proxy reads and removes these
// headers: a chat has its own reasoning level, and the agent's turns are treated differently from a
// title's call.
import { BRIVANE_AGENT_HEADER, BRIVANE_SESSION_HEADER } from "../agent/prompts/engine-requests.ts";
import { BRIVANE_PROVIDER_ID } from "../core/state/model-provider.ts";
import type { EnginePlugin } from "./engine-hooks.ts";

export const brivaneSession: EnginePlugin = async () => ({
  "model.headers"({ sessionID, agent, providerID }, { headers }) {
    if (providerID !== BRIVANE_PROVIDER_ID) return;
    if (sessionID) headers[BRIVANE_SESSION_HEADER] = sessionID;
    headers[BRIVANE_AGENT_HEADER] = encodeURIComponent(agent);
  },
});
