// Settings read from the local server's file, so that they are also known while no server runs.
import { DatabaseSync } from "node:sqlite";
import { APP_LOCALE_PREFERENCE_ID, APP_RECORD_ID } from "@ombrelay/foundation/database/row-keys";
import { RUNTIME_TABLE, SETTINGS_TABLE } from "@ombrelay/foundation/database/tables";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { type Language, shippedLanguage } from "@ombrelay/types/languages";

type Place = Pick<Roots, "server">;

/** The language chosen in Settings, or English. */
export const readAppLanguage = (place: Place): Language =>
  shippedLanguage(readDocument(place, RUNTIME_TABLE, APP_LOCALE_PREFERENCE_ID)["locale"]) ?? "en";

/** The organisation that the member chose. */
export const readStoredOrgId = (place: Place): string | undefined =>
  nonBlank(readDocument(place, SETTINGS_TABLE, APP_RECORD_ID)["brivaneOrgId"]);

/** Empty when there is none, or the file can't be read. */
function readDocument({ server }: Place, table: string, key: string): Record<string, unknown> {
  try {
    using database = new DatabaseSync(server.runtimeDb, { readOnly: true });
    const row = database
      .prepare(`SELECT config_json AS text FROM ${table} WHERE workspace_id = ?`)
      .get(key);
    return fieldsOf(jsonIn(String(row?.["text"])));
  } catch {
    return {};
  }
}
