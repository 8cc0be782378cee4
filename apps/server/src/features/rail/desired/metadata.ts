// The facts that travel with the rail's entry, and the revision that identifies both.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { sortedJson } from "@ombrelay/foundation/values/sorted-json";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { sanitizeDiagnosticValue } from "../../../agent/connectors/diagnostic-text.ts";
import { authorizationHeader, type RailEntry } from "../../../agent/connectors/rail-address.ts";

export type SafeRecord = Record<string, string | number | boolean | null>;

export type CloudMcpDesiredMetadata = {
  /** Never holds the token itself. */
  token: { present: boolean; metadata: SafeRecord };
  org?: SafeRecord;
  app?: SafeRecord;
  connectCatalogEnabled: boolean;
  /** What asked for the reconcile, such as "startup". */
  trigger?: string;
  updatedAt: number;
};

const isScalar = (value: unknown) =>
  value === null || ["string", "number", "boolean"].includes(typeof value);

/** An object's scalar fields, sanitized; undefined when it has none. */
function safeMetadataRecord(value: unknown): SafeRecord | undefined {
  const scalars = Object.entries(fieldsOf(value)).filter(([, field]) => isScalar(field));
  if (scalars.length === 0) return undefined;
  return sanitizeDiagnosticValue(Object.fromEntries(scalars)) as SafeRecord;
}

function tokenHealthFromConfig(entry: RailEntry | null, facts?: SafeRecord) {
  const authorization = authorizationHeader(entry);
  const metadata: SafeRecord = {
    ...facts,
    ...(authorization !== null && { authorizationHash: digestOf(authorization) }),
  };
  return { present: Object.keys(metadata).length > 0, metadata };
}

/** Reads a reconcile's body. */
export function extractDesiredMetadata(
  body: Record<string, unknown>,
  entry: RailEntry,
): CloudMcpDesiredMetadata {
  const facts = safeMetadataRecord(body.tokenMetadata) ?? safeMetadataRecord(body.token);
  const org = safeMetadataRecord(body.org) ?? safeMetadataRecord(body.organization);
  const app =
    safeMetadataRecord(body.app) ??
    safeMetadataRecord({ version: body.appVersion, buildSha: body.buildSha ?? body.buildSHA });
  const trigger = nonBlank(body.trigger);
  return {
    token: tokenHealthFromConfig(entry, facts),
    ...(org && { org }),
    ...(app && { app }),
    connectCatalogEnabled: body.connectCatalogEnabled !== false,
    ...(trigger && { trigger }),
    updatedAt: Date.now(),
  };
}

/** For when no reconcile has recorded any, as after a restart. */
export const defaultDesiredMetadata = (entry: RailEntry | null): CloudMcpDesiredMetadata => ({
  token: tokenHealthFromConfig(entry),
  connectCatalogEnabled: entry !== null,
  updatedAt: Date.now(),
});

/** Changes with whatever matters for delivery. A new trigger or app build leaves it as it is. */
export const calculateCloudMcpDesiredRevision = (
  config: RailEntry,
  { token, org, connectCatalogEnabled }: CloudMcpDesiredMetadata,
): string =>
  digestOf(sortedJson(revisionValue({ config, metadata: { token, org, connectCatalogEnabled } })));

const SECRET_KEY = /^(authorization|token|secret|password|cookie|api[_-]?key|client_secret)$/i;

function revisionValue(value: unknown, key = ""): unknown {
  if (Array.isArray(value)) return value.map((item) => revisionValue(item));
  if (isRecord(value)) {
    const fields = Object.entries(value).map(([name, part]) => [name, revisionValue(part, name)]);
    return Object.fromEntries(fields);
  }
  if (value === undefined || !SECRET_KEY.test(key)) return value;
  return typeof value === "string" ? { redacted: true, sha256: digestOf(value) } : "[REDACTED]";
}
