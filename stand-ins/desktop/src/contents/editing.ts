// Undo, cut, copy, paste and their kin. Each Chromium has a clipboard of its own, so the stand-in's
// is filled from every copy, and written into Chromium's before every paste.
import type { Clipboard } from "electron";
import { ignoreGone } from "../chromium/connection.ts";
import type { Context } from "../context.ts";
import type { ContentsFeature } from "./page.ts";
import { callWatcher } from "./watching.ts";

export function createEditing(
  clipboard: Clipboard,
  { shown }: Pick<Context, "shown">,
): ContentsFeature {
  return (page) => {
    /** The protocol runs editing commands only as part of a key press. */
    async function run(command: string) {
      const key = { key: "Unidentified", commands: [command] };
      await page.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key }).catch(ignoreGone);
    }

    async function paste() {
      await callWatcher(page, "fillClipboard", await clipboard.readText());
      await run("paste");
    }

    page.signals.on("report", (report) => {
      if (report.kind === "copied") void clipboard.writeText(report.text);
    });
    return {
      undo: () => void run("undo"),
      redo: () => void run("redo"),
      cut: () => void run("cut"),
      copy: () => void run("copy"),
      paste,
      pasteAndMatchStyle: paste,
      delete: () => void run("delete"),
      selectAll: () => void run("selectAll"),
      copyImageAt: (x, y) => shown.noteCall("webContents.copyImageAt", x, y),
      insertText: (text) => page.send("Input.insertText", { text }),
    };
  };
}
