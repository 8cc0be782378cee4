// The tool `pdf`: has the desktop print an HTML file, and puts the PDF among the chat's files.
import { hash } from "node:crypto";
import { mkdir, readFile, rm, rmdir } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { numberedName } from "@ombrelay/foundation/files/numbered-name";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { failureCodeLine } from "@ombrelay/types/artifact-failures";
import * as z from "zod";
import { realPathNow } from "../../core/added-folders/real-place.ts";
import { chatMessages } from "../../core/engine-client/chat-messages.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import type { PluginTool, ToolContext } from "../engine-hooks.ts";
import { createGuards, guardedPath } from "../folder-guards/guards.ts";
import { callLocalServer } from "../loopback-call.ts";
import { createKeptCopies } from "../present/copies-before-changes.ts";
import type { PresentContext } from "../present/feature.ts";
import { type OwnFile, ownPath } from "../present/own-file.ts";
import { emptyPagesIn } from "./empty-pages.ts";

const DESCRIPTION = `Prints an HTML file to a PDF, on A4 unless its CSS sets "@page { size }". Write the document as HTML first, in a small folder of its own with its images and style sheets.
Scripts don't run, so draw charts as SVG. Only files in the page's folder and data: addresses load; nothing comes from the network.
What is wider than the page is cut off, even where a browser would scroll. Let code wrap, and give wide tables smaller type or a larger "@page { size }".
For fonts that print alike everywhere, add <link rel="stylesheet" href="/_fonts/fonts.css"> and use "Inter", "Source Serif 4" or "JetBrains Mono".`;

/** Of code, not of data. */
const SCRIPT_TAG = /<script\b(?![^>]*\bjson\b)/i;
/**
 * The tool sees only that the page has a script, not what it would have drawn, so this says "if
 * there are any".
 */
const SCRIPTS_LEFT_OUT =
  "The page's scripts did not run, so charts, tables and words that they make are missing from it. If there are any, put them into a copy of the page as SVG and HTML, and print that.";

const FADED =
  "If its text is missing, a script or an animation would have faded it in: print a copy of the page whose CSS shows it at once, as with `* { opacity: 1 !important; animation: none !important }`.";

const PDF_SIGNATURE = "%PDF-";

/**
 * An answer of any other shape throws here, before anything is written among the chat's files.
 */
const printOutcomeSchema = z.object({
  pdf: z.string().min(1),
  refused: z.array(z.object({ url: z.string(), why: z.string() })),
});

export function createPdfTool(context: PresentContext): PluginTool {
  const { directory, worktree, env, client } = context;
  const keepCopy = createKeptCopies(context).beforeCall!;

  // Gives the path as the folder guards settle it, or throws their refusal. The rest of the tool
  // works with this path and not with the text that the model gave.
  async function writablePath(path: string, { sessionID }: ToolContext) {
    const chat = { directory, worktree, sessionID: await context.chatOfCall(sessionID) };
    return await guardedPath("write", path, chat, env);
  }

  /** Whether nothing is there but a PDF that this chat made, and that nobody has changed since. */
  async function isFree(path: string, { sessionID }: ToolContext): Promise<boolean> {
    // A free name needs no look at the chat's messages.
    if (!(await entryAt(path))) return true;
    const { data } = await client.call("GET", `/session/${encodeURIComponent(sessionID)}/message`);
    // The notes are what tools left through `call.metadata`, with `path` and `digest` from this
    // tool among them.
    const notes = chatMessages(data).flatMap(({ parts }) =>
      parts.map(({ state }) => fieldsOf(fieldsOf(state)["metadata"])),
    );
    const folder = realPathNow(directory, ".");
    // Noted paths may be relative, so they are resolved from the real folder before they are
    // compared.
    const here = notes.filter((note) => resolve(folder, textOf(note["path"]) ?? "") === path);
    // The latest print to this path decides. An older version that somebody put back therefore
    // counts as changed.
    const printed = here.findLast(({ digest }) => digest);
    // One that was printed elsewhere may have been moved here by `present`.
    const known = printed ? [printed] : here.length > 0 ? notes : [];
    // With a digest noted for this path, only that one is accepted. If the path is noted without
    // one, any digest of the chat will do. If it isn't noted at all, the list is empty and the
    // file is somebody else's.
    const digests = known.flatMap(({ digest }) => textOf(digest) ?? []);
    return digests.length > 0 && digests.includes(await digestOfFile(path));
  }

  /** Beside the page; for an attached one at the top of the chat's folder, since the inbox is closed. */
  async function freePathFor({ path, area, areas }: OwnFile, call: ToolContext): Promise<string> {
    const folder = area === "inbox" ? areas.workspace : dirname(path);
    // `offer.html` and `offer.HTM` both give `offer.pdf`.
    const name = `${basename(path).replace(/\.html?$/i, "")}.pdf`;
    // Ends at the first name that is unused or holds this chat's own unchanged PDF. With a foreign
    // `Vertrag.pdf` there, the result is `Vertrag (2).pdf`. A name that the guards refuse ends the
    // search with their error.
    for (let count = 1; ; count += 1) {
      const out = await writablePath(join(folder, numberedName(name, count)), call);
      if (await isFree(out, call)) return out;
    }
  }

  // Settles the path and asks the member before it prints, then checks the path again, because
  // files may have changed during the print. The digest is noted last, once the PDF is in place.
  async function pdf(args: Record<string, unknown>, call: ToolContext) {
    const html = String(args.html);
    const page = await ownPath(context, html, call);
    let out = await (args.out ? writablePath(String(args.out), call) : freePathFor(page, call));
    if (!/\.pdf$/i.test(out))
      throw new Error(`${out} doesn't end in .pdf, so nothing was printed.`);
    // Reads `out` when it is called, so after a change of name it checks the new one.
    const assertFree = async () => {
      if (await isFree(out, call)) return;
      const message = `${out} is there already and was not made by this chat, or was changed since, so it was left as it is. Give another name, or rename the old file first if the new one has to bear this name, as in a scheduled task.`;
      throw new Error(`${message}\n${failureCodeLine("destination_taken")}`);
    };
    // A taken name fails here, before the member is bothered and the page is printed.
    await assertFree();
    const ask = () => call.ask({ permission: "edit", patterns: [out], always: ["*"] });
    await ask();

    const body = { html, chat: { id: call.sessionID, message: call.messageID } };
    const answer = await callLocalServer("/app/print", { body, env, signal: call.abort });
    const outcome = printOutcomeSchema.parse(answer);
    // Comes before the check for an abort, so that the job folder is removed even if the call was
    // stopped meanwhile.
    const bytes = await takePdf(outcome.pdf);
    call.abort.throwIfAborted();
    // Another chat may have printed the same page meanwhile.
    if (!args.out && !(await isFree(out, call))) {
      // The bytes are kept and only the name changes. The member agreed to the old name, so the
      // new one is asked about as well.
      out = await freePathFor(page, call);
      await ask();
    }
    // Once more, as the print took its time; and a file in an added folder is copied before it changes.
    const write = { tool: "write", sessionID: await context.chatOfCall(call.sessionID) };
    // `keepCopy` is handed to the guards as a further step, so one call both checks the path and
    // makes the copy.
    await createGuards(context, [keepCopy])(write, { args: { filePath: out } });
    try {
      await mkdir(dirname(out), { recursive: true });
      // `assertFree` goes along as the check before the change, for a file that turned up after
      // the checks above.
      await replaceFile(out, bytes, { beforeChange: assertFree });
    } catch (cause) {
      throw new Error(explainFailure(cause), { cause });
    }

    // Without this note the next print would take the PDF for somebody else's and choose another
    // name. The digest has to be of the same kind as `digestOfFile` gives, since `isFree` compares
    // the two.
    call.metadata({ path: out, digest: hash("sha256", bytes) });
    const refused = outcome.refused.map(({ url, why }) => `- ${url}: ${why}`);
    // The PDF is already in place, so a page that can't be read any more only loses the warning
    // and doesn't fail the call.
    const hasScripts = SCRIPT_TAG.test(await readFile(page.path, "utf8").catch(() => ""));
    const empty = emptyPagesIn(bytes);
    return [
      `Made the PDF ${out}.`,
      ...(empty.length > 0
        ? [`Nothing, or only plain or faint shapes, is on page ${empty.join(", ")}. ${FADED}`]
        : []),
      ...(hasScripts ? [SCRIPTS_LEFT_OUT] : []),
      ...(refused.length > 0 ? ["These addresses were left out of it:", ...refused] : []),
    ].join("\n");
  }

  return {
    description: DESCRIPTION,
    args: {
      html: z.string().describe("The HTML file, from the chat's folder"),
      out: z.string().optional().describe("A new PDF; by default beside the HTML file"),
    },
    execute: pdf,
  };
}

/** Reads the PDF and removes its job folder, which holds nothing else. */
async function takePdf(path: string): Promise<Buffer> {
  try {
    const bytes = await readFile(path);
    // In latin1 each byte is one character, so this compares exactly the first five bytes. An
    // empty or shorter file fails too.
    if (bytes.toString("latin1", 0, PDF_SIGNATURE.length) === PDF_SIGNATURE) return bytes;
    throw new Error("The print did not give a PDF, so nothing was written.");
  } finally {
    // The desktop sweeps up what can't be removed now.
    await rm(path, { force: true })
      .then(() => rmdir(dirname(path)))
      .catch(() => {});
  }
}
