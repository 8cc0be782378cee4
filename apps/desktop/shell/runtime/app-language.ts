import { DatabaseSync } from "node:sqlite";
import { APP_LOCALE_PREFERENCE_ID } from "@ombrelay/foundation/database/row-keys";
import { RUNTIME_TABLE } from "@ombrelay/foundation/database/tables";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { type Language, shippedLanguage } from "@ombrelay/types/languages";

/**
 * The language chosen in Settings, or English. Read from the local server's file, so that it is also
 * known while the server doesn't run.
 */
export function readAppLanguage({ server }: Pick<Roots, "server">): Language {
  try {
    using database = new DatabaseSync(server.runtimeDb, { readOnly: true });
    const row = database
      .prepare(`SELECT config_json AS text FROM ${RUNTIME_TABLE} WHERE workspace_id = ?`)
      .get(APP_LOCALE_PREFERENCE_ID);
    return shippedLanguage(fieldsOf(jsonIn(String(row?.["text"])))["locale"]) ?? "en";
  } catch {
    return "en";
  }
}
