// Fills the new runtime database from the old one. The beta edition's copy takes the settings and
// the plugins only: its own sign-in decides the organisation, and each edition runs its own tasks.
import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import type { DatabaseSync } from "node:sqlite";
import { inTransaction, openRuntimeFile } from "@ombrelay/foundation/database/open-runtime-file";
import {
  APP_LOCALE_PREFERENCE_ID,
  APP_MCP_TOOL_SETTINGS_ID,
  APP_RECORD_ID,
  APP_TELEMETRY_ID,
} from "@ombrelay/foundation/database/row-keys";
import {
  createRecordTables,
  INSTALL_RECORD_TABLE,
  RUNTIME_TABLE,
  SETTINGS_TABLE,
} from "@ombrelay/foundation/database/tables";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import { pathKeyOf } from "@ombrelay/foundation/files/paths";
import { readChatsState } from "@ombrelay/foundation/move/chats-state";
import { removeSidecars } from "../staging.ts";
import { counted, DONE, type MoveStepContext, type MoveStepResult } from "../step.ts";
import { carryEngineEntries } from "./engine-entries.ts";
import { installedFilesIn } from "./install-record.ts";
import { movePluginFiles } from "./plugin-files.ts";
import { keysOfAll, type Project, readProjects } from "./projects.ts";
import { copyRows, isTooNew, NEWER_FORMAT, openOldRuntimeDatabase, type Row } from "./rows.ts";
import { telemetryChoice } from "./telemetry-choice.ts";

/** All that is carried of the app's settings document: which organisation each account chose. */
const APP_RECORD_KEYS = ["brivaneOrgId", "brivaneOrgAccount", "brivaneOrgIdByAccount"];

/**
 * Runs before copyChatRecords, which does nothing until the new database exists. Both work on a
 * staged copy of the old database, and close it even when a step in between throws.
 */
export async function moveServerRecords(context: MoveStepContext): Promise<MoveStepResult> {
  const { roots, old, copy } = context;
  const source = old.server.runtimeDb;
  if (!existsSync(source)) return DONE;
  const projects = await readProjects(old);
  const folderKeys = await keysOfAll(projects.flatMap(({ folders }) => folders));
  // Room for the staged copy of the old database and for the new one filled from it: an old file
  // of 40 MB asks for 80 MB.
  await context.ensureFreeSpace(2 * (await stat(source)).size, roots.server.dir);

  const from = await openOldRuntimeDatabase(context);
  try {
    if (isTooNew(context, from)) {
      context.skipped(source, NEWER_FORMAT, "newer");
      return DONE;
    }
    const installed = installedFilesIn(from);
    // Comes before the database is filled: copying files is asynchronous and can't be part of the
    // synchronous transaction below. If it throws, the new database has not been touched yet.
    await movePluginFiles(context, installed, projects);
    await fillNewDatabase(context, (to) => {
      // The choosers passed to copyTable return the row to copy, perhaps changed, or false to
      // leave it out.
      const copyTable = tableCopier(context, from, to);
      if (!copy) copyTable(SETTINGS_TABLE, organisationBindingOf);
      copyTable(RUNTIME_TABLE, (row) => settingOf(row, context));
      copyTable(INSTALL_RECORD_TABLE, (row) => row.workspace_id === APP_RECORD_ID && row);
      if (!copy) {
        copyPresented(copyTable, projects);
        copyOwnRecords(copyTable, folderKeys, context);
      }
      carryEngineEntries(context, { from, to }, installed);
    });
    return DONE;
  } finally {
    from.close();
  }
}

/** The copy's last step: what the chats presented and which are runs', once the chats have come. */
export async function copyChatRecords(context: MoveStepContext): Promise<MoveStepResult> {
  const { roots, old } = context;
  // Without the new database there is nothing to add to, and creating one here would leave it
  // without the settings that moveServerRecords copies.
  if (!existsSync(old.server.runtimeDb) || !existsSync(roots.server.runtimeDb)) return DONE;
  if (Object.keys(readChatsState(roots.owner.chatsFile).sessions).length === 0) {
    const reason = "the chats were not copied, so these have no chats to name";
    context.skipped("chat groups and presented files", reason);
    return DONE;
  }
  const projects = await readProjects(old);
  const from = await openOldRuntimeDatabase(context);
  try {
    // Needs no report of its own, since moveServerRecords already reports a newer format for the
    // same file.
    if (isTooNew(context, from)) return DONE;
    await fillNewDatabase(context, (to) => {
      const copyTable = tableCopier(context, from, to);
      copyPresented(copyTable, projects);
      // Without their tasks: they only tell which chats the list leaves out.
      copyTable("scheduled_task_runs", (row) => row.session_id !== null && row);
    });
    return DONE;
  } finally {
    from.close();
  }
}

/** A database that isn't there yet is filled under another name, and placed when it is whole. */
async function fillNewDatabase(context: MoveStepContext, fill: (to: DatabaseSync) => void) {
  const target = context.roots.server.runtimeDb;
  // An existing database is filled in place, where the transaction keeps a failed fill from
  // leaving half of its rows.
  const staged = existsSync(target) ? undefined : await context.stagePathFor(target);
  // Sidecar files left at this name by an interrupted run belong to another database and must not
  // be picked up by the new one.
  if (staged) await removeSidecars(staged);
  const to = await openRuntimeFile(staged ?? target);
  try {
    createRecordTables(to);
    // The callback has to finish its work synchronously, because nothing awaits it before the
    // transaction ends and the database is closed.
    inTransaction(to, () => fill(to));
  } finally {
    // Closed before it is placed, so that the file is moved with no connection open on it.
    to.close();
  }
  if (!staged) return;
  await removeSidecars(staged);
  await context.place(staged, target);
}

type CopyTable = ReturnType<typeof tableCopier>;

/**
 * Counts the rows really inserted: if 10 are chosen and 4 are there already, it reports 6. A table
 * missing from the old database is reported, but one that shares no columns with the new table is
 * passed over silently.
 */
function tableCopier(context: MoveStepContext, from: DatabaseSync, to: DatabaseSync) {
  return (table: string, choose: (row: Row) => Row | false) => {
    const { copied, missing } = copyRows(from, to, table, choose);
    if (missing) context.skipped(table, "no such table in the old database");
    if (copied > 0) context.copied(`${table}: ${counted(copied, "row")}`);
  };
}

/**
 * Replaces the JSON document and keeps the row's other columns.
 */
const withDocument = (row: Row, value: object) => ({ ...row, config_json: JSON.stringify(value) });

/**
 * Reduces the app's record to the listed keys. A document with "brivaneOrgId" and "theme" keeps
 * just the first; one with none of the keys, or one that can't be parsed, adds no row at all.
 */
function organisationBindingOf(row: Row): Row | false {
  if (row.workspace_id !== APP_RECORD_ID) return false;
  const fields = Object.entries(parseJsonObject(row.config_json) ?? {});
  const binding = fields.filter(([key]) => APP_RECORD_KEYS.includes(key));
  return binding.length > 0 && withDocument(row, Object.fromEntries(binding));
}

/** The table's other rows are rebuilt by setup. */
function settingOf(row: Row, { copy, rememberLocale }: MoveStepContext): Row | false {
  const document = parseJsonObject(row.config_json);
  if (row.workspace_id === APP_TELEMETRY_ID) {
    const choice = telemetryChoice(document);
    // Null means there is no choice to carry, so the row is left out.
    return choice !== null && withDocument(row, choice);
  }
  if (row.workspace_id === APP_LOCALE_PREFERENCE_ID) {
    // Runs while the row is being chosen, so the locale is remembered even if the new database
    // already has this row and the insert is ignored.
    if (copy && typeof document?.locale === "string") rememberLocale(document.locale);
    return row;
  }
  return row.workspace_id === APP_MCP_TOOL_SETTINGS_ID && row;
}

function copyPresented(copyTable: CopyTable, projects: Project[]) {
  // Holds the desktop's and the server's ids, so rows filed under either one are found.
  const ids = new Set<unknown>(projects.flatMap((project) => project.ids));
  copyTable("workspace_artifacts", (row) => ids.has(row.workspace_id) && row);
}

function copyOwnRecords(
  copyTable: CopyTable,
  folderKeys: Set<string>,
  { wasDone }: MoveStepContext,
) {
  copyTable(
    "published_artifacts",
    (row) => typeof row.workspace === "string" && folderKeys.has(pathKeyOf(row.workspace)) && row,
  );
  // Filled as a side effect of copying the tasks, so the tasks must be copied before their runs;
  // the other way round the set would be empty and no run would pass. Ids are noted before the
  // insert, so runs also come along for a task that the new database already has. Runs whose task
  // is gone from the old database are left out.
  const taskIds = new Set<unknown>();
  copyTable("scheduled_tasks", (row) => {
    taskIds.add(row.id);
    // One that came with an earlier move was deleted here, and must not run again unasked.
    return wasDone ? { ...row, enabled: 0 } : row;
  });
  copyTable("scheduled_task_runs", (row) => taskIds.has(row.task_id) && row);
}
