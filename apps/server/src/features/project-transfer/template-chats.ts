// The template chats of a project's settings, and the note of which chats this computer made from them.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { SettingsDocument } from "../../core/state/settings-documents.ts";

export type BlueprintSessionTemplate = {
  id: string;
  title: string;
  messages: { role: "user" | "assistant"; text: string }[];
  openOnFirstLoad: boolean;
};

export type MaterializedBlueprintSession = { templateId: string; sessionId: string };

const trimmed = (value: unknown) => textOf(value)?.trim() ?? "";
/**
 * Dropping items shifts the positions of those after them, so this suits only lists whose
 * positions don't matter.
 */
const objectsIn = (value: unknown) => (Array.isArray(value) ? value : []).filter(isRecord);

/**
 * The valid stored templates. Default names are numbered by position, counting invalid ones too.
 */
export function normalizeBlueprintSessionTemplates(
  record?: SettingsDocument,
): BlueprintSessionTemplate[] {
  const { sessions } = fieldsOf(record?.["blueprint"]);
  // Invalid entries are skipped inside the callback, not filtered out beforehand, so that `at`
  // stays the stored position. With a bad entry at 0, the next one without an id still becomes
  // "template-session-2".
  return (Array.isArray(sessions) ? sessions : []).flatMap((stored, at) => {
    if (!isRecord(stored)) return [];
    const title = trimmed(stored["title"]);
    const messages = objectsIn(stored["messages"]).flatMap(({ role, text }) => {
      // Any role other than "user", after trimming and ignoring case, becomes "assistant", even a
      // missing one.
      const isUser = String(role).trim().toLowerCase() === "user";
      return trimmed(text)
        ? [{ role: isUser ? ("user" as const) : ("assistant" as const), text: trimmed(text) }]
        : [];
    });
    // A title or one message with text is enough to keep a template.
    if (!title && messages.length === 0) return [];
    return [
      {
        id: trimmed(stored["id"]) || `template-session-${at + 1}`,
        title: title || `Template session ${at + 1}`,
        messages,
        openOnFirstLoad: stored["openOnFirstLoad"] === true,
      },
    ];
  });
}

export function readMaterializedBlueprintSessions(
  record?: SettingsDocument,
): MaterializedBlueprintSession[] {
  const { materialized } = fieldsOf(record?.["blueprint"]);
  const { items } = fieldsOf(fieldsOf(materialized)["sessions"]);
  // An item needs both ids; one with a blank id is dropped.
  return objectsIn(items)
    .map((item) => ({
      templateId: trimmed(item["templateId"]),
      sessionId: trimmed(item["sessionId"]),
    }))
    .filter(({ templateId, sessionId }) => templateId && sessionId);
}

/** A copy for another computer, where the chats that were made here don't exist. */
export function sanitizeOmbrelayTemplateConfig(record: SettingsDocument = {}): SettingsDocument {
  // The deletions below reach into nested objects, so a shallow copy would change the caller's
  // record.
  const copy = structuredClone(record);
  const { blueprint } = copy;
  if (!isRecord(blueprint) || !isRecord(blueprint["materialized"])) return copy;
  delete blueprint["materialized"]["sessions"];
  if (Object.keys(blueprint["materialized"]).length === 0) delete blueprint["materialized"];
  return copy;
}
