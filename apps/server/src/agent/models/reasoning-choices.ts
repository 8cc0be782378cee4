// How hard the agent reasons, as the member chose it: once for the app, and for single chats.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../../core/config/server-config.ts";
import {
  type SettingsDocument,
  writeOmbrelayAppConfig,
} from "../../core/state/settings-documents.ts";
import { normalizeReasoningLevelText } from "./reasoning-levels.ts";

const MAX_REMEMBERED_SESSION_REASONING = 200;

/** The level that applies to a chat: its own choice, else the app's. */
export function extractBrivaneReasoningEffort(
  settings: SettingsDocument,
  chat: string | null,
): string | null {
  const choices = fieldsOf(settings.brivaneReasoning);
  const own = chat ? fieldsOf(choices.bySession)[chat] : undefined;
  const [chosen] = [own, choices.default].filter((level) => typeof level === "string");
  return chosen?.trim() || null;
}

/** The stored choices, whether or not any model currently offers those levels. */
export function readReasoningChoices(settings: SettingsDocument) {
  const choices = fieldsOf(settings.brivaneReasoning);
  const bySession = Object.entries(fieldsOf(choices.bySession))
    .map(([chat, level]) => [chat, normalizeReasoningLevelText(level)] as const)
    .filter(([, level]) => level !== undefined);
  return {
    default: normalizeReasoningLevelText(choices.default) ?? null,
    bySession: Object.fromEntries(bySession) as Record<string, string>,
  };
}

/** Stores a level for a chat, or for the app when no chat is named. Null clears it. */
export async function writeReasoningChoice(
  config: ServerConfig,
  level: string | null,
  chat?: string,
) {
  const written = await writeOmbrelayAppConfig(config, (current) => {
    const choices = fieldsOf(current.brivaneReasoning);
    const byChat = new Map(Object.entries(fieldsOf(choices.bySession)));
    if (chat && level) byChat.set(chat, level);
    else if (chat) byChat.delete(chat);
    const kept = [...byChat].slice(-MAX_REMEMBERED_SESSION_REASONING);
    const usual = chat ? choices.default : level;
    const bySession = Object.fromEntries(kept);
    return { ...current, brivaneReasoning: { ...choices, default: usual, bySession } };
  });
  return readReasoningChoices(written);
}
