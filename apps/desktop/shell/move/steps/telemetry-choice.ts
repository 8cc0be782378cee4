// The telemetry level that the member chose earlier applies before the local server has started.
import { existsSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { BUSY_TIMEOUT_MS } from "@ombrelay/foundation/database/open-runtime-file";
import { APP_TELEMETRY_ID } from "@ombrelay/foundation/database/row-keys";
import { RUNTIME_TABLE } from "@ombrelay/foundation/database/tables";
import { isTelemetryLevel, type TelemetryLevel } from "@ombrelay/telemetry";
import { DONE, type MoveStepContext, type MoveStepResult } from "../step.ts";
import {
  hasTable,
  isTooNew,
  NEWER_FORMAT,
  openOldRuntimeDatabase,
  readDocument,
  writeDocument,
} from "./rows.ts";

type Choice = { choice: TelemetryLevel; lastLevel: TelemetryLevel | null };

/** Null for a row without a choice, which holds nothing of the member's. */
export function telemetryChoice({
  choice,
  lastLevel,
}: Record<string, unknown> = {}): Choice | null {
  if (!isTelemetryLevel(choice)) return null;
  return { choice, lastLevel: isTelemetryLevel(lastLevel) ? lastLevel : null };
}

export async function moveTelemetryChoice(context: MoveStepContext): Promise<MoveStepResult> {
  // The running server holds the level in memory, and would not see the row change.
  if (context.mode !== "first") {
    const note = "the member's own telemetry level is taken at the next start";
    return { status: "partly done", note };
  }
  const earlier = await readEarlierChoice(context);
  if (earlier) context.lowerTelemetry(storeEarlierChoice(earlier, context));
  return DONE;
}

async function readEarlierChoice(context: MoveStepContext): Promise<Choice | null> {
  const source = context.old.server.runtimeDb;
  if (!existsSync(source)) return null;
  const from = await openOldRuntimeDatabase(context);
  try {
    if (!isTooNew(context, from)) {
      return telemetryChoice(readDocument(from, RUNTIME_TABLE, APP_TELEMETRY_ID));
    }
    context.skipped(source, NEWER_FORMAT, "newer");
    return null;
  } finally {
    from.close();
  }
}

/** Stores the earlier choice unless the member has chosen since. Returns the one that applies. */
function storeEarlierChoice(earlier: Choice, { roots, copied }: MoveStepContext): TelemetryLevel {
  const { choice } = earlier;
  if (!existsSync(roots.server.runtimeDb)) return choice;
  const to = new DatabaseSync(roots.server.runtimeDb, { timeout: BUSY_TIMEOUT_MS });
  try {
    if (!hasTable(to, RUNTIME_TABLE)) return choice;
    const row = readDocument(to, RUNTIME_TABLE, APP_TELEMETRY_ID) ?? {};
    if (isTelemetryLevel(row.choice)) return row.choice;
    const lastLevel = isTelemetryLevel(row.lastLevel) ? row.lastLevel : earlier.lastLevel;
    writeDocument(to, RUNTIME_TABLE, APP_TELEMETRY_ID, { choice, lastLevel });
    copied(`the member's own telemetry level (${choice})`);
    return choice;
  } finally {
    to.close();
  }
}
