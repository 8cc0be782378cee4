// The settings that the app keeps once for this computer.

import { OMBRELAY_APP_CONFIG_KEYS } from "@ombrelay/foundation/database/app-config-keys";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { appWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { readStoredLocale, writeStoredLocale } from "../core/state/app-rows.ts";
import {
  readOmbrelayAppConfig,
  splitOmbrelayConfig,
  writeOmbrelayAppConfig,
} from "../core/state/settings-documents.ts";
import { writeOmbrelayRuntimeConfigFile } from "../engine/configuration/file.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig };

export const createAppSettingsRoutes = ({ config }: Needs): RouteHandlers => ({
  "GET /app/config": async () => jsonResponse({ ombrelay: await readOmbrelayAppConfig(config) }),

  "PATCH /app/config": appWrite(async ({ readBody }) => {
    // Only the app-wide part is taken. Other keys are ignored, not refused, as long as one
    // app-wide key remains.
    const { app: given } = splitOmbrelayConfig(fieldsOf((await readBody())["ombrelay"]));
    if (Object.keys(given).length === 0) {
      const keys = OMBRELAY_APP_CONFIG_KEYS.join(", ");
      throw invalidPayload(`ombrelay updates required, among: ${keys}`);
    }
    return {
      action: "config.patch",
      summary: "Patch app config",
      // The body is checked before this object is returned, so an invalid one never gets as far as
      // the change.
      async change() {
        // The merge is shallow: a given key replaces its stored value whole, and keys that were
        // not given keep theirs.
        const ombrelay = await writeOmbrelayAppConfig(config, (current) => ({
          ...current,
          ...given,
        }));
        return { ombrelay, updatedAt: Date.now() };
      },
    };
  }),

  "GET /app/locale": async () => jsonResponse({ locale: (await readStoredLocale(config)) ?? null }),

  "PUT /app/locale": appWrite(async ({ readBody, reloadEvents }) => {
    const { locale } = await readBody();
    if (locale !== null && !(typeof locale === "string" && LANGUAGE_TAG.test(locale))) {
      throw invalidPayload('locale must be a language tag such as "sv", or null');
    }
    return {
      action: "config.locale",
      summary: "Set the app's language",
      async change() {
        // `undefined` means that no language was ever stored, so clearing it then is no change and
        // must write nothing.
        const isKnown = locale === null && (await readStoredLocale(config)) === undefined;
        if (isKnown) return { locale, changed: false };
        const stored = await writeStoredLocale(config, locale);
        // The agent's prompt names the language, and the window asks for a reload next.
        if (stored.changed) {
          // This must follow the store and precede the event: the call is handed no locale, and a
          // reload that the event prompts has to find the new file.
          await writeOmbrelayRuntimeConfigFile(config);
          reloadEvents.markChanged();
        }
        return { locale: stored.locale ?? null, changed: stored.changed };
      },
    };
  }),
});

/**
 * Two or three letters, then any number of parts of two to eight letters or digits, each after a
 * hyphen. "zh-Hant-TW" passes as zh, Hant, TW; "en_US" fails at the underscore.
 */
const LANGUAGE_TAG = /^[a-z]{2,3}(-[a-z0-9]{2,8})*$/i;
