// What the member is told when a list of their projects was lost.
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import type { ShowMessageBox } from "./archive/consent.ts";
import type { JsonFile } from "./json-file.ts";

/** Where a damaged list goes when a new one takes its place. The local server does the same. */
export const damagedCopyOf = (path: string): string => `${path}.damaged`;

export type TellOfLostList = (path: string, file: JsonFile) => void;

/** Tells of each file once, and doesn't make its caller wait for the member. */
export function createLostListNotice(showMessageBox: ShowMessageBox): TellOfLostList {
  const told = new Set<string>();
  return (path, file) => {
    if (told.has(path)) return;
    told.add(path);
    const detail = detailOf(path, file);
    console.warn(`[workspaces] a list of the projects was lost: ${detail}`);
    const message = "The list of your projects could not be read.";
    showMessageBox({ type: "warning", message, detail }).catch((error: unknown) => {
      console.warn("[workspaces] could not tell the member of the lost list", error);
    });
  };
}

function detailOf(path: string, { found, error }: JsonFile): string {
  if (found === "unreadable") {
    return `${explainFailure(error)}\n\nUntil it can be read and the app is started again, the app works with the projects that it knows from elsewhere, and can't save changes to them.`;
  }
  const what =
    found === "missing"
      ? `The file ${path} is gone`
      : `Its file was damaged, and is kept as ${damagedCopyOf(path)}`;
  return `${what}. The app has made a new list of the projects that it knows from elsewhere. If one is missing, add its folder again: its chats and their files are still there. Names, other folders and buttons may have to be set again.`;
}
