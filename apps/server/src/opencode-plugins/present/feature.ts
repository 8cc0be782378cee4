// The plugin "ombrelay-present" is the folder guards plus a list of features. This is what a feature
// is given and what it can add.
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { PromptSections } from "../../agent/prompts/compose.ts";
import type { ChatMessage } from "../../core/engine-client/chat-messages.ts";
import type { EngineEvent, EngineHooks, PluginInput } from "../engine-hooks.ts";
import {
  type ChatReach,
  readChatReach,
  servesChatsWithoutProject,
} from "../folder-guards/chat-reach.ts";
import type { Guard } from "../folder-guards/tool-calls.ts";
import { createChatOfCall } from "./chat-of-call.ts";

export type PresentContext = PluginInput & {
  env: Environment;
  /** The topmost chat above a sub-agent's chat; any other chat is its own. */
  chatOfCall(sessionID: string): Promise<string>;
  /** What the member decided about folders for the chat, read anew each time. */
  reachOf(sessionID: string | undefined): Promise<ChatReach>;
};

/** A feature's factory must not throw: the engine would drop the plugin, and the guards with it. */
export type PresentFeature = {
  tools?: EngineHooks["tools"];
  /** Sections for the system prompt of the agent's own turns. */
  sections?(sessionID: string | undefined): PromptSections | Promise<PromptSections>;
  /** Runs once the guards have let a call pass. Throwing refuses the call. */
  beforeCall?: Guard;
  afterCall?: EngineHooks["tool.execute.answer"];
  /** Called for every event, streamed words included. */
  onEvent?(event: EngineEvent): void;
  /** Runs when no call of the chat is running any more. */
  whenIdle?(chat: string): Promise<void>;
  /** The text of a hidden message that makes an idle chat go on. The first feature with one wins. */
  followUp?(messages: readonly ChatMessage[]): string | undefined;
};

export function createPresentContext(
  input: PluginInput,
  env: Environment = process.env,
): PresentContext {
  const chatOfCall = createChatOfCall(input.client);
  return {
    ...input,
    env,
    chatOfCall,
    async reachOf(sessionID) {
      const hasOwnFolders = sessionID && servesChatsWithoutProject(input.directory, env);
      return readChatReach(hasOwnFolders ? await chatOfCall(sessionID) : undefined, env);
    },
  };
}
