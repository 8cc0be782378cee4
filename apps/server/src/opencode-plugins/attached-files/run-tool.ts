// Runs a file that came from outside, once the member has agreed to exactly those bytes.
import { randomUUID } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { looksLikeText } from "@ombrelay/foundation/values/text-in-utf8";
import { asTextList } from "@ombrelay/foundation/values/texts";
import { RUN_ATTACHED_FILE_PERMISSION } from "@ombrelay/types/run-permissions";
import { shownCommand, shownName } from "@ombrelay/types/shown-text";
import * as z from "zod";
import type { PluginTool } from "../engine-hooks.ts";
import type { PresentContext } from "../present/feature.ts";
import { ownFile } from "../present/own-file.ts";
import { shellVariables } from "../present/shell-variables.ts";
import { runProgram } from "./run-program.ts";
import { archiveOf } from "./unpack-tool.ts";

export const createRunTool = (context: PresentContext): PluginTool => ({
  description:
    "Runs a script or program that the member attached, or one from an unpacked archive, in the workspace folder and without a shell. The member is asked first. Use this for such files, never the shell.",
  args: {
    path: z.string().min(1).describe("The path of the file"),
    args: z.array(z.string()).optional().describe("Its arguments, passed as they are"),
  },
  async execute(given, call) {
    const file = await ownFile(context, String(given["path"]), call);
    const { path } = file;
    const archive = archiveOf(file);
    if (file.area !== "inbox" && !archive) {
      throw new Error(`${path} is not an attached file, nor one from an unpacked archive.`);
    }
    const args = asTextList(given["args"]) ?? [];
    const bytes = await readFile(path);
    const interpreter = interpreterFor(path, bytes, process.platform);
    const pattern = `${path}#sha256:${digestOf(bytes)}`;
    await call.ask({
      permission: RUN_ATTACHED_FILE_PERMISSION,
      patterns: [pattern],
      // As a rule, a name with a wildcard would allow other files too.
      always: /[*?]/.test(path) ? [] : [pattern],
      metadata: {
        file: shownName(basename(path)),
        path,
        origin: archive ? "unpacked" : "attached",
        archive,
        command: shownCommand([...interpreter, basename(path), ...args]),
      },
    });

    // The file may have changed while the member was asked, so a copy of the approved bytes runs. It
    // lies beside the file, where a script looks for its modules.
    const approved = join(dirname(path), `.run-${randomUUID()}${extname(path)}`);
    try {
      await writeFile(approved, bytes, { flag: "wx", mode: 0o700 });
      const env = { ...context.env, ...shellVariables(context.env, {}) };
      const options = { cwd: context.directory, env, signal: call.abort };
      return await runProgram([...interpreter, approved, ...args], options);
    } finally {
      // Windows may still hold the file of a program that was killed.
      await removeRetrying(approved).catch(() => {});
    }
  },
});

const QUIET = ["-NoProfile", "-NonInteractive"];

/** The words in front of the file; none for one that the system starts by itself. */
function interpreterFor(path: string, bytes: Buffer, platform: NodeJS.Platform): string[] {
  const isWindows = platform === "win32";
  switch (extname(path).toLowerCase()) {
    case ".py":
      return [isWindows ? "python" : "python3"];
    case ".js":
    case ".mjs":
    case ".cjs":
      return ["node"];
    case ".sh":
      return ["bash"];
    case ".r":
      return ["Rscript"];
    case ".ps1":
      return isWindows
        ? // By default Windows runs no scripts at all.
          ["powershell", ...QUIET, "-ExecutionPolicy", "RemoteSigned", "-File"]
        : ["pwsh", ...QUIET, "-File"];
  }
  const namesItsInterpreter = !isWindows && bytes.toString("latin1", 0, 2) === "#!";
  if (namesItsInterpreter || !looksLikeText(bytes)) return [];
  throw new Error(`${path} is not a program, nor a script of a kind that can be run here.`);
}
