/*
 * Prints pages through the real tool, with a fake engine and a fake print server, and checks which
 * PDFs lie in which folder afterwards. What a call notes through `metadata` is kept in `parts` and
 * handed back as the chat's messages, and that is how a later print recognises an earlier PDF.
 * Each test opens a chat of its own, but they share one disk, so they mostly keep to folders of
 * their own.
 */
import assert from "node:assert/strict";
import { chmod, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { after, type TestContext, test } from "node:test";
import { inboxDirFor, scratchDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import { ombrelayPdf } from "../ombrelay-pdf.ts";
import { ombrelayPresent } from "../ombrelay-present.ts";
import { fakeLocalServer } from "../testing/fake-server.ts";
import { createMemberDisk } from "../testing/member-disk.ts";
import { toolContext } from "../testing/tool-context.ts";

const disk = await createMemberDisk();
after(() => disk.remove());
Object.assign(process.env, disk.env);

/** A chat whose engine keeps what each call notes. The prints are numbered. */
async function openChat(t: TestContext) {
  // Starts empty for each chat, so a PDF from another test counts as somebody else's.
  const parts: object[] = [];
  const client = {
    call: async (_: string, path: string) => ({
      data: path.endsWith("/message") ? [{ info: {}, parts }] : {},
    }),
  };
  let prints = 0;
  // Runs after the PDF is made and before the server answers, in place of whatever others do to
  // the folder meanwhile.
  let duringPrint = async () => {};
  await fakeLocalServer(t, async () => {
    // Each print gets a new folder, because the tool deletes the PDF together with the folder
    // around it.
    const pdf = join(await mkdtemp(join(disk.home, "job-")), "document.pdf");
    await writeFile(pdf, `%PDF-${(prints += 1)}`);
    await duringPrint();
    return Response.json({ pdf, refused: [] });
  });
  const { tools } = await ombrelayPdf({ directory: disk.a, client });
  const metadata = (noted: object) => parts.push({ type: "tool", state: { metadata: noted } });
  const presenting = await ombrelayPresent({ directory: disk.a, client });
  return {
    print: (html: string, out?: string) =>
      tools.pdf.execute({ html, out }, toolContext(disk.a, { metadata })),
    present: (path: string) =>
      presenting.tools["present"]!.execute({ path }, toolContext(disk.a, { metadata })),
    whilePrinting: (run: () => Promise<void>) => {
      duringPrint = run;
    },
  };
}

const pdfsIn = async (folder: string) => {
  const names = (await readdir(folder)).filter((name) => name.endsWith(".pdf")).sort();
  const texts = names.map((name) => readFile(join(folder, name), "utf8"));
  return Object.fromEntries((await Promise.all(texts)).map((text, at) => [names[at], text]));
};

test("a print replaces only the PDF that the chat made, while nobody has changed it", async (t) => {
  const folder = join(disk.a, "deal");
  const { print, whilePrinting } = await openChat(t);
  await disk.put("A/deal/Vertrag.html");
  await disk.put("A/deal/Vertrag.pdf", "signed");

  // `Vertrag.pdf` is in no note of this chat, so the print takes the next name. The second print
  // finds its own digest on `Vertrag (2).pdf` and replaces that, hence `%PDF-2` and no third file.
  assert.match(await print("deal/Vertrag.html"), /Vertrag \(2\)\.pdf/);
  await print("deal/Vertrag.html");
  assert.deepEqual(await pdfsIn(folder), { "Vertrag (2).pdf": "%PDF-2", "Vertrag.pdf": "signed" });

  const taken = /was left as it is.*\n\{"code":"destination_taken"\}$/;
  await assert.rejects(print("deal/Vertrag.html", "deal/Vertrag.pdf"), taken);
  // The chat did make this file, but its content no longer has the digest that was noted.
  await disk.put("A/deal/Vertrag (2).pdf", "annotated");
  await assert.rejects(print("deal/Vertrag.html", "deal/Vertrag (2).pdf"), taken);
  // `new.pdf` is free when the print starts and taken when it ends. As the name was asked for, the
  // tool refuses instead of choosing another.
  whilePrinting(async () => void (await disk.put("A/deal/new.pdf", "scanned")));
  await assert.rejects(print("deal/Vertrag.html", "deal/new.pdf"), taken);
  const kept = { "Vertrag (2).pdf": "annotated", "Vertrag.pdf": "signed", "new.pdf": "scanned" };
  assert.deepEqual(await pdfsIn(folder), kept);
});

test("a PDF that was handed over from the scratch folder can be revised where it is now", async (t) => {
  const { print, present } = await openChat(t);
  const page = join(scratchDirFor(disk.a), "offer/offer.html");
  await disk.put(relative(disk.home, page));
  await print(page);
  const handedOver = join(disk.a, "offer.pdf");
  // Moves the PDF out of the scratch folder, so the digest was noted under a path where the file
  // no longer is.
  await present(page.replace(/html$/, "pdf"));
  const first = await readFile(handedOver, "utf8");
  await print(page, "offer.pdf");
  assert.notEqual(await readFile(handedOver, "utf8"), first);
  // Puts the first print back. Its digest is still among the chat's notes, but the latest print to
  // this path counts, so the file is taken for changed.
  await disk.put("A/offer.pdf", first);
  await assert.rejects(print(page, "offer.pdf"), /was left as it is/);
  // The test of the attached page below expects `offer.pdf` to be free in this same folder.
  await rm(handedOver);
});

test("a page that scripts draw is not passed off as whole", async (t) => {
  const { print } = await openChat(t);
  // The tag counts in capitals too, whereas a script that only holds JSON draws nothing and brings
  // no warning.
  for (const [page, isWhole] of [
    ['<canvas></canvas><SCRIPT src="chart.js"></SCRIPT>', false],
    ['<svg></svg><script type="application/json">{}</script>', true],
  ] as const) {
    await disk.put("A/dash/page.html", page);
    assert.equal(/scripts did not run/.test(String(await print("dash/page.html"))), !isWhole);
  }
});

test("a print to a folder that isn't the chat's is refused with a way that works", async (t) => {
  const { print } = await openChat(t);
  await disk.put("A/offer/page.html");
  const desktop = join(disk.home, "Desktop", "offer.pdf");
  await assert.rejects(print("offer/page.html", desktop), /leave out out to have a result placed/);
});

test("two chats may print the same page at once", async (t) => {
  const { print, whilePrinting } = await openChat(t);
  await disk.put("A/twice/page.html");
  // No name was asked for, so the print moves on to the next one. `%PDF-1` under that name shows
  // that the page was printed only once.
  whilePrinting(async () => void (await disk.put("A/twice/page.pdf", "another chat's")));
  assert.match(await print("twice/page.html"), /page \(2\)\.pdf/);
  const made = { "page (2).pdf": "%PDF-1", "page.pdf": "another chat's" };
  assert.deepEqual(await pdfsIn(join(disk.a, "twice")), made);
});

test("the PDF of an attached page goes to the top of the chat's folder", async (t) => {
  const { print } = await openChat(t);
  const attached = join(inboxDirFor(disk.a), "chat/offer.html");
  await disk.put(relative(disk.home, attached));
  await print(attached);
  assert.deepEqual(await pdfsIn(disk.a), { "offer.pdf": "%PDF-1" });
});

test("a folder that takes no new files is named", {
  skip: process.getuid?.() === 0 && "to root no folder is closed",
}, async (t) => {
  const { print } = await openChat(t);
  await disk.put("A/archive/page.html");
  // The folder can be listed and entered, but nothing can be created in it. The mode is set back
  // afterwards so that the disk can be removed.
  await chmod(join(disk.a, "archive"), 0o500);
  t.after(() => chmod(join(disk.a, "archive"), 0o700));
  await assert.rejects(
    print("archive/page.html"),
    /archive can only be read\. Unless that is on purpose/,
  );
});
