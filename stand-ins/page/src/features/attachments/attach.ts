// Uploads a picked file to the project's inbox, and keeps its chip in the composer up to date.
import type { PickedFile } from "@ombrelay/types/desktop/pickers";
import type { App } from "../../app/app.ts";
import type { Draft, DraftItem } from "../../chats/drafts.ts";
import { toFailure } from "../../clients/failure.ts";

/**
 * What the server says about the text it takes from a file; noteOf turns it into the chip's note.
 */
type TextCopy =
  | { status: "pending" }
  | { status: "unreadable"; reason: string }
  | { status: "ready"; kind: string; pages?: number; estimated?: boolean; sheets?: unknown[] };
type Stored = { path: string; absolutePath: string; textCopy?: TextCopy };

/** Never rejects: a failure is shown on the file's chip. */
export async function attach(
  { server }: App,
  { projectId, draft }: { projectId: string; draft: Draft },
  { name, data }: PickedFile,
) {
  // Each later put spreads this item, so the id stays the same and ties the upload to one chip.
  const item: DraftItem = { id: crypto.randomUUID(), label: name, state: "pending", parts: [] };
  // A file without data is reported as too large, and nothing is sent.
  if (!data) return draft.put({ ...item, state: "failed", note: "Larger than 100 MB" });
  draft.put(item);
  // The member may remove the chip during the upload, so this is asked anew after each wait.
  const isStillWanted = () => draft.items.get().some(({ id }) => id === item.id);
  try {
    const form = new FormData();
    form.append("file", new Blob([data as Uint8Array<ArrayBuffer>]), name);
    // In a folder of its own, so that it doesn't replace another attachment of the same name.
    form.append("path", `${item.id.slice(0, 8)}/${name}`);
    const stored = await server.askIn<Stored>(projectId, "POST /inbox", form);
    const onRemove = () => server.askIn(projectId, `DELETE /inbox/${inboxIdOf(stored.path)}`);
    // The chip went away while the file was on its way, so the stored copy is deleted and no chip
    // is put back. If that deletion fails, the catch finds the item unwanted and stays quiet.
    if (!isStillWanted()) return void (await onRemove());
    const part = { type: "file", url: fileUrlOf(stored.absolutePath), filename: name } as const;
    draft.put({ ...item, state: "ready", note: noteOf(stored.textCopy), parts: [part], onRemove });
  } catch (error) {
    if (isStillWanted()) draft.put({ ...item, state: "failed", note: toFailure(error).message });
  }
}

/**
 * Sheets are counted before pages are looked at. An estimated pptx with 3 pages gives "about 3
 * slides", and one exact page of another kind gives "1 page". Zero or missing pages give no note.
 */
function noteOf(copy: TextCopy | undefined): string | undefined {
  if (!copy) return undefined;
  if (copy.status === "pending") return "Still being read";
  if (copy.status === "unreadable") return `Can't be read: ${copy.reason}`;
  if (copy.sheets) return counted(copy.sheets.length, "sheet");
  if (!copy.pages) return undefined;
  const extent = counted(copy.pages, copy.kind === "pptx" ? "slide" : "page");
  return copy.estimated ? `about ${extent}` : extent;
}

const counted = (count: number, unit: string) => `${count} ${unit}${count === 1 ? "" : "s"}`;

/**
 * URL-safe base64 without padding, so that the id fits in one path segment. The path becomes UTF-8
 * bytes first because btoa throws on characters above 255. For example, "a" gives "YQ==" and then
 * "YQ".
 */
const inboxIdOf = (path: string) =>
  btoa(String.fromCharCode(...new TextEncoder().encode(path)))
    .replaceAll("+", "-")
    .replaceAll("/", "_")
    .replaceAll("=", "");

function fileUrlOf(path: string): string {
  const encoded = path.split(/[\\/]/).filter(Boolean).map(encodeURIComponent).join("/");
  return `file:///${encoded.replace(/^([A-Za-z])%3A/, "$1:")}`;
}
