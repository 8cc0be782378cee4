// The bootstrap file outlives a Reset with the organisation's server and brand, and nothing else.
import { readFile, rm } from "node:fs/promises";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import { replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { normalizeDesktopBootstrapConfig } from "../workspaces/bootstrap-form.ts";

export function sanitizeDesktopBootstrapConfig(value: unknown, now = new Date()) {
  if (!nonBlank(fieldsOf(value).baseUrl)) return null;
  const { baseUrl, apiBaseUrl, requireSignin, brandAppName, brandLogoUrl, brandIconUrl } =
    normalizeDesktopBootstrapConfig(value, false);
  const writtenAt = now.toISOString();
  return {
    baseUrl,
    apiBaseUrl,
    requireSignin,
    brandAppName,
    brandLogoUrl,
    brandIconUrl,
    writtenAt,
  };
}

/** Resolves to whether the file was rewritten. One that can't be sanitised is deleted. */
export async function sanitizeDesktopBootstrapFiles(file: string): Promise<boolean> {
  const bytes = await readFile(file).catch(() => undefined);
  // The decoder drops a byte-order mark.
  const record = sanitizeDesktopBootstrapConfig(parseJsonObject(new TextDecoder().decode(bytes)));
  if (record) await replaceFileWhole(file, jsonText(record));
  else await rm(file, { force: true });
  return record !== null;
}
