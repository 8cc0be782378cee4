// The tool `pdf`: has the desktop print an HTML file, and puts the PDF among the chat's files.
import { mkdir, readFile, rm, rmdir } from "node:fs/promises";
import { dirname } from "node:path";
import * as z from "zod";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import type { PluginTool, ToolContext } from "../engine-hooks.ts";
import { callLocalServer } from "../loopback-call.ts";
import type { PresentContext } from "../present/feature.ts";
import { createFirstCopies } from "../present/first-copies.ts";
import { createGuards, guardedPath } from "../present/guards.ts";

const DESCRIPTION = `Prints an HTML file to a PDF, on A4 unless its CSS sets "@page { size }". Write the document as HTML first, in a small folder of its own with its images and style sheets.
Scripts don't run, so draw charts as SVG. Only files in the page's folder and data: addresses load; nothing comes from the network.
For fonts that print alike everywhere, add <link rel="stylesheet" href="/_fonts/fonts.css"> and use "Inter", "Source Serif 4" or "JetBrains Mono".`;

const PDF_SIGNATURE = "%PDF-";

const printOutcomeSchema = z.object({
  pdf: z.string().min(1),
  refused: z.array(z.object({ url: z.string(), why: z.string() })),
});

export function createPdfTool(context: PresentContext): PluginTool {
  const { directory, worktree, env } = context;
  const keepFirstCopy = createFirstCopies(context).beforeCall!;

  async function pdf(args: Record<string, unknown>, call: ToolContext) {
    const chat = { directory, worktree, sessionID: await context.chatOfCall(call.sessionID) };
    const html = String(args.html);
    const page = await guardedPath("read", html, chat, env);
    const asked = args.out ? String(args.out) : `${page.replace(/\.html?$/i, "")}.pdf`;
    const out = await guardedPath("write", asked, chat, env);
    if (!/\.pdf$/i.test(out))
      throw new Error(`${out} doesn't end in .pdf, so nothing was printed.`);
    await call.ask({ permission: "edit", patterns: [out], always: ["*"] });

    const body = { html, chat: { id: call.sessionID, message: call.messageID } };
    const answer = await callLocalServer("/app/print", { body, env, signal: call.abort });
    const outcome = printOutcomeSchema.parse(answer);
    const bytes = await takePdf(outcome.pdf);
    call.abort.throwIfAborted();
    // Once more, as the print took its time; and a file in an added folder is copied before it changes.
    const write = { tool: "write", sessionID: chat.sessionID };
    await createGuards(context, [keepFirstCopy])(write, { args: { filePath: out } });
    await mkdir(dirname(out), { recursive: true });
    await replaceFile(out, bytes);

    call.metadata({ path: out });
    const refused = outcome.refused.map(({ url, why }) => `- ${url}: ${why}`);
    const leftOut = refused.length > 0 ? ["These addresses were left out of it:", ...refused] : [];
    return [`Made the PDF ${out}.`, ...leftOut].join("\n");
  }

  return {
    description: DESCRIPTION,
    args: {
      html: z.string().describe("The HTML file, from the chat's folder"),
      out: z.string().optional().describe("The PDF to write; by default beside the HTML file"),
    },
    execute: pdf,
  };
}

/** Reads the PDF and removes its job folder, which holds nothing else. */
async function takePdf(path: string): Promise<Buffer> {
  try {
    const bytes = await readFile(path);
    if (bytes.toString("latin1", 0, PDF_SIGNATURE.length) === PDF_SIGNATURE) return bytes;
    throw new Error("The print did not give a PDF, so nothing was written.");
  } finally {
    // The desktop sweeps up what can't be removed now.
    await rm(path, { force: true })
      .then(() => rmdir(dirname(path)))
      .catch(() => {});
  }
}
