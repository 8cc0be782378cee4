// The engine plugin with the agent's browser tools. The desktop does the work; the tools only forward.
import { environmentValue } from "@ombrelay/foundation/process/environment-values";
import { createTurnEndHook } from "./browser/requests.ts";
import { createBrowserTools } from "./browser/tools.ts";
import type { EnginePlugin } from "./engine-hooks.ts";
import { createChatOfCall } from "./present/chat-of-call.ts";

export const ombrelayBrowser: EnginePlugin = async ({ client }) => {
  const deps = {
    serverUrl: environmentValue(process.env, "OMBRELAY_SERVER_URL"),
    serverToken: environmentValue(process.env, "OMBRELAY_SERVER_TOKEN"),
    fetch,
    client,
    chatOfCall: createChatOfCall(client),
  };
  return { tools: createBrowserTools(deps), event: createTurnEndHook(deps) };
};
