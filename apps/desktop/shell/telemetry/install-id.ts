// The id by which the records of one installation can be grouped.
import { INSTALL_ID_PREFIX } from "@ombrelay/foundation/build/build-settings";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import type { LogFile } from "../log/log-file.ts";

/** The cloud knows the raw id with the member's name. With the prefix, no plain hash of it matches. */
export function installIdForTelemetry(rawId: unknown): string | undefined {
  if (typeof rawId !== "string" || rawId === "") return undefined;
  return digestOf(INSTALL_ID_PREFIX + rawId);
}

/** Never throws: without an id the records go without one. */
export async function resolveInstallTelemetryId(
  store: { get(): Promise<string> },
  log: Pick<LogFile, "write">,
): Promise<string | undefined> {
  try {
    return installIdForTelemetry(await store.get());
  } catch (error) {
    const why = errorCodeOf(error) ?? "unknown error";
    log.write(
      "WARN",
      `telemetry: no install ID this run, the ID file could not be read or saved (${why})`,
    );
    return undefined;
  }
}
