// Finds the text copy that an earlier conversion of the same bytes left.
import { open } from "node:fs/promises";
import { textAt } from "../write-in-place.ts";
import { type SheetSize, sheetsIn } from "./excel-layout.ts";
import { isTextCopy, type PageCount, pageCountIn } from "./text-layout.ts";

/** Enough for the first 2,000 characters of a copy, which hold its page count. */
const HEADER_SCAN_BYTES = 6000;
export type TextCopy = { path: string } & PageCount;
export type ExcelCopy = { path: string; sheets: SheetSize[] };

/** `path` is where a copy of its kind lies. */
export async function findTextCopy(path: string): Promise<TextCopy | undefined> {
  const head = await headOf(path).catch(() => "");
  return isTextCopy(head) ? { path, ...pageCountIn(head) } : undefined;
}

export async function findExcelCopy(path: string): Promise<ExcelCopy | undefined> {
  const sheets = sheetsIn((await textAt(path)) ?? "");
  return sheets && { path, sheets };
}

async function headOf(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_SCAN_BYTES));
    return buffer.toString("utf8", 0, bytesRead);
  } finally {
    await file.close();
  }
}
