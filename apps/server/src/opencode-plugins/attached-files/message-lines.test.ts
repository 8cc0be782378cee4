/*
 * Runs the plugin's message hook on made-up chats and checks the text that takes the place of each
 * attached file, along with the copies on disk behind it. The tests share one temporary disk, one
 * plugin and one chat id, so copies and remembered descriptions pass from one test to the next,
 * and new cases need names or bytes that don't clash with earlier ones. The last test adds the
 * vision plugin, which must run after the first, since it works from the image path that the first
 * leaves on the part.
 */
import assert from "node:assert/strict";
import { readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { after, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { fixture, makePdf } from "../../agent/attachment-extractors/testing/documents.ts";
import { attachmentsDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import type { ChatMessage } from "../../core/engine-client/chat-messages.ts";
import { ombrelayAttachedFiles } from "../ombrelay-attached-files.ts";
import { ombrelayVisionPrepass } from "../ombrelay-vision-prepass.ts";
import { fakeLocalServer } from "../testing/fake-server.ts";
import { createMemberDisk } from "../testing/member-disk.ts";
import { toolContext } from "../testing/tool-context.ts";

const disk = await createMemberDisk();
after(() => disk.remove());
Object.assign(process.env, disk.env);

/**
 * The client gives the same answer to every call: a configuration with one provider, whose models
 * are the ones passed in. The provider's name matches `providerID` in `call`.
 */
const inputWith = (models: object) => ({
  directory: disk.a,
  client: { call: async () => ({ data: { provider: { brivane: { models } } } }) },
});
const attached = await ombrelayAttachedFiles(inputWith({}));
const call = { sessionID: "one", agent: "ombrelay", providerID: "brivane", modelID: "zur" };

/**
 * Each call makes a new id, and the hook remembers descriptions by chat and id. Reusing one
 * returned part therefore tests the memory, while calling again with the same bytes tests the
 * copies on disk. The default type says little, so the name decides the kind.
 */
function file(filename: string, content: string | Buffer, mime = "application/octet-stream") {
  const url = `data:${mime};base64,${Buffer.from(content).toString("base64")}`;
  return { id: crypto.randomUUID(), type: "file", filename, mime, url };
}
const user = (...parts: ChatMessage["parts"]): ChatMessage => ({ info: { role: "user" }, parts });
const textsOf = (messages: ChatMessage[]) =>
  messages.flatMap(({ parts }) => parts.map(({ text }) => String(text)));

/**
 * The hook changes the messages in place, giving them new part arrays, so the parts that a test
 * passed in stay whole and can be sent again.
 */
async function linesOf(...messages: ChatMessage[]) {
  await attached["message.items"](call, { messages });
  return textsOf(messages);
}
/**
 * The path ends at the first full stop that a space and a capital follow, so the dot of an
 * extension doesn't end it. The capital C keeps "Text copy:" from matching. Without a match the
 * result is empty.
 */
const copyIn = (line = "") => /Copy: (.+?)\. [A-Z]/.exec(line)?.[1] ?? "";

test("no bytes are left in the messages by the time the hook first waits", async () => {
  const messages = [user(file("lease.docx", fixture("lease.docx")))];
  // Not awaited yet, on purpose: the two checks below see what the hook did synchronously, before
  // its first wait.
  const working = attached["message.items"](call, { messages });
  assert.match(textsOf(messages)[0] ?? "", /Word document, being read/);
  assert.doesNotMatch(JSON.stringify(messages), /base64/);
  await working;
});

test("every kind of file gets its line", async () => {
  // Five entries more than a listing names, so the line must stop at f19 and count 5 more.
  const zip = makeZip(Array.from({ length: 25 }, (_, at) => ({ name: `f${at}` })));
  for (const [part, line] of [
    [file("harvest.xlsx", fixture("harvest.xlsx")), /sheets?: .*Text copy: .*sheets\.txt/],
    [file("noise.pptx", "noise"), /Copy: .*Can't be read: damaged, or not a PowerPoint file\./],
    [
      file("year.xlsx", Buffer.alloc(13_000_000)),
      /too large to convert\. .* with a script instead\. Its/,
    ],
    [
      file("letter.pdf", makePdf([""])),
      /Copy: .*scanned images\)\. .* attach screenshots of them\. Its/,
    ],
    [file("run.py", "print('marker')"), /text file, 15 B\. Copy: .*run\.py\. Read it with Read/],
    [file("Pose.msg", "float64 x"), /text file, 9 B\. Copy: .*Pose\.msg\. Read it with Read/],
    [file("a.bin", "\0\0"), /: file, type application\/octet-stream, 2 B.*It is not text/],
    [file("IMG_1.HEIC", "\0\0"), /Copy: .*only a JPEG.* ask the member to attach it as one of/],
    [file("scan.tif", "II*\0"), /Copy: .*only a JPEG.* ask the member to attach it as one of/],
    [file("a.zip", zip), /25 entries.*f19; and 5 more\./],
    [file("b.zip", "noise"), /Can't be read: it is not a zip archive that can be read\. Its/],
    [file("photo.JPEG", "pixels"), /: Image, 6 B\./],
    [{ ...file("photo", "pixels", "image/png"), mime: undefined }, /: Image, 6 B\..*look_at_image/],
    [{ ...file("web.pdf", ""), url: "https://example.com/a" }, /only its address was attached/],
  ] as const) {
    assert.match((await linesOf(user(part)))[0] ?? "", line);
  }
});

test("a missing text copy is made on a worker, and then found without one", async (t) => {
  const started = t.mock.fn();
  process.on("worker", started);
  t.after(() => process.off("worker", started));
  const bytes = fixture("season.pptx");
  // Both calls start before either ends. Their parts have different ids, so the second can't use
  // the remembered description: it has to find the text copy that the first one made, and one
  // worker must do for both.
  const lines = [1, 2].map(async () => (await linesOf(user(file("season.pptx", bytes))))[0]);
  const [made, found] = await Promise.all(lines);
  assert.match(made ?? "", /2 slides\. .*Text copy: /);
  assert.equal(found, made);
  assert.equal(started.mock.callCount(), 1);
});

test("a text file that isn't UTF-8 gets a copy that the agent's tools can read", async () => {
  const little = Buffer.from("\uFEFFthé\r\n", "utf16le");
  // `swap16` changes a buffer in place, so it works on a copy and `little` keeps its byte order.
  const big = Buffer.from(little).swap16();
  const windows = Buffer.from("thé\r\n", "latin1");
  const files = { "little.csv": little, "big.csv": big, "windows.csv": windows };
  for (const [name, bytes] of Object.entries(files)) {
    const [line = ""] = await linesOf(user(file(name, bytes)));
    assert.deepEqual(await readFile(copyIn(line)), bytes);
    const copy = /: text file, \d+ B\. .*Text copy: (.+ \(UTF-8\)\.csv) \(read it with Read\)/.exec(
      line,
    );
    assert.equal(await readFile(copy?.[1] ?? "", "utf8"), "thé\r\n");
  }
  // The last "é" takes two bytes in UTF-8 and loses one here, leaving 9 of 10 bytes. A file that
  // ends inside a character must still pass as UTF-8, not be converted from another encoding.
  const cutOff = Buffer.from("thé, thé").subarray(0, -1);
  assert.doesNotMatch((await linesOf(user(file("cut-off.csv", cutOff))))[0] ?? "", /Text copy/);
});

test("kept copies stay in the chat's folder, and two files of one name don't collide", async () => {
  // Two equal names, a path that climbs out, a bare "..", a name that Windows reserves, and one
  // far longer than a file name may be.
  const names = ["a.txt", "a.txt", "../../up.txt", "..", "nul.txt", `${"å".repeat(300)}.txt`];
  const parts = names.map((name, at) => file(name, `text ${at}`));
  const copies = (await linesOf(user(...parts))).map(copyIn);
  for (const [at, copy] of copies.entries()) {
    assert.equal(dirname(copy), join(attachmentsDirFor(disk.a), "one"));
    assert.equal(await readFile(copy, "utf8"), `text ${at}`);
  }
  assert.deepEqual(
    [copies[0], copies[4]].map((copy = "") => basename(copy)),
    ["a.txt", "_nul.txt"],
  );
  // The name leads first to the copy with "text 0", which has the same 6 bytes in length, so only
  // the digest tells them apart. The search then reaches the second copy and reuses it.
  assert.equal(copyIn((await linesOf(user(file("a.txt", "text 1"))))[0]), copies[1]);

  // The same part again, so its description is remembered as final. The missing copy changes the
  // version stored with it, which forces a new description and brings the file back.
  await rm(copies[0]!);
  await linesOf(user(parts[0]!));
  assert.equal(await readFile(copies[0]!, "utf8"), "text 0");
  let copy = copies[0]!;
  // The first edit is to "a.txt", so the bytes go to the name marked with their digest. The second
  // edit is to that marked copy, so the next number is taken. Both edits must survive.
  for (const edit of ["first", "second"]) {
    await writeFile(copy, edit);
    const edited = copy;
    copy = copyIn((await linesOf(user(parts[0]!)))[0]);
    assert.equal(await readFile(copy, "utf8"), "text 0");
    assert.equal(await readFile(edited, "utf8"), edit);
  }
});

test("answered messages shrink to a summary, but not for a hidden message of the app", async () => {
  const two = () => user(file("x.txt", "x"), file("y.txt", "y"));
  const reply = (part: object, info = {}): ChatMessage => {
    return { info: { role: "assistant", ...info }, parts: [{ text: "reply", ...part }] };
  };
  const answer = reply({ type: "text" });
  const hidden = user({ type: "text", text: "go on", synthetic: true });
  const texts = await linesOf(
    user({ type: "text", text: "hi" }),
    two(),
    answer,
    two(),
    answer,
    hidden,
  );
  // Eight parts become seven texts: the answered turn's two lines shrink to one summary and the
  // part left over is removed. The hidden message comes last but isn't the member's, so the files
  // of turn 3 keep their full lines.
  assert.deepEqual(
    texts.map((text) => text.slice(0, 26)),
    [
      "hi",
      "2 files attached on turn 2",
      "reply",
      'Attached file "x.txt": tex',
      'Attached file "y.txt": tex',
      "reply",
      "go on",
    ],
  );

  // Neither counts as an answer: one ends with a tool call, the other carries an error. Used once,
  // that is one failure and the file stays new. Used twice, the first of the two failures settles
  // what came before it, and the line shrinks.
  const unanswered = [
    reply({ type: "tool" }),
    reply({ type: "text" }, { error: { name: "Busy" } }),
  ];
  const again = user({ type: "text", text: "And?" });
  const [first] = await linesOf(user(file("x.txt", "x")), ...unanswered, again);
  assert.match(first ?? "", /^Attached file/);
  // They may be more than the model takes, and the chat must go on.
  const [tooMuch] = await linesOf(user(file("x.txt", "x")), ...unanswered, ...unanswered, again);
  assert.match(tooMuch ?? "", /^1 file attached/);
});

test("an image is described once by the first model that sees, or a sentence says why not", async (t) => {
  const asked: { model: string }[] = [];
  // Reassigned further down, so one server can succeed, fail and succeed again.
  let reply = () => Response.json({ choices: [{ message: { content: "A cat." } }] });
  await fakeLocalServer(t, (body) => {
    if (!body) return Response.json({ model: null }); // the organisation names no model
    asked.push(body as { model: string });
    return reply();
  });
  const vision = await ombrelayVisionPrepass(inputWith({ blind: {}, sees: { attachment: true } }));
  async function lineOf(part: ChatMessage["parts"][number], plugin = vision) {
    const messages = [user(part)];
    for (const hooks of [attached, plugin]) await hooks["message.items"](call, { messages });
    return textsOf(messages).join();
  }
  const cat = file("cat.png", "pixels", "image/png");
  assert.match(await lineOf(cat), /look_at_image with image "img_\w{8}".*\n.*\nA cat\.$/);
  await lineOf(cat);
  // Two requests for lines, but one question to a model, and none to "blind".
  assert.deepEqual(
    asked.map(({ model }) => model),
    ["sees"],
  );
  assert.ok(JSON.stringify(asked).includes(cat.url));

  // The type and the name say JPEG while the bytes begin as WebP, and the model must be told the
  // type of the bytes. `pop` also takes this question out of the count checked later.
  const fromWeb = file("photo.jpg", "RIFF\0\0\0\0WEBPVP8 ", "image/jpeg");
  assert.match(await lineOf(fromWeb), /A cat\.$/);
  assert.match(JSON.stringify(asked.pop()), /data:image\/webp;/);

  const blind = await ombrelayVisionPrepass(inputWith({ blind: { attachment: false } }));
  assert.match(await lineOf(cat, blind), /None of the organisation's models can see images/);
  reply = () => Response.json({ error: { message: "Too busy" } }, { status: 429 });
  const dog = file("dog.png", "other", "image/png");
  const failed = user(dog);
  failed.info["id"] = "first";
  for (const hooks of [attached, vision]) {
    await hooks["message.items"](call, { messages: [failed] });
  }
  assert.match(textsOf([failed]).join(), /failed: Too busy$/);
  reply = () => Response.json({ choices: [{ message: { content: "A dog." } }] });
  // The picture that failed comes again in two messages. Only the line in the later one ends with
  // the new answer.
  const retried = [user(dog), { ...user({ ...dog }), info: { role: "user", id: "second" } }];
  for (const hooks of [attached, vision]) await hooks["message.items"](call, { messages: retried });
  assert.deepEqual(
    textsOf(retried).map((text) => text.endsWith("A dog.")),
    [false, true],
  );
  // The cat, the dog that failed and the dog asked about again. The plugin whose only model is
  // blind asked nothing.
  assert.equal(asked.length, 3);

  let [running, most] = [0, 0];
  await fakeLocalServer(t, async () => {
    most = Math.max(most, ++running);
    // Holds each request open for a moment, so that those sent together overlap and `most` can
    // record it.
    await setTimeout(20);
    running -= 1;
    return Response.json({
      model: { image: "sees" },
      choices: [{ message: { content: "A bird." } }],
    });
  });
  // Each has different bytes, and so a reference and a description of its own.
  const birds = Array.from({ length: 12 }, (_, at) => file("bird.png", `${at}`, "image/png"));
  const album = [user(...birds)];
  for (const hooks of [attached, vision]) await hooks["message.items"](call, { messages: album });
  assert.ok(textsOf(album).every((text) => text.endsWith("A bird.")));
  assert.ok(most < birds.length, "they share the line to the model, and each has a time limit");

  const calls: unknown[] = [];
  await fakeLocalServer(t, (body) => {
    if (!body) return Response.json({ model: { image: "sees" } });
    calls.push(body);
    return new Promise(() => {});
  });
  // Bound before the mock is set, so the mock can call the real function. Every limit becomes 300
  // ms, whatever the caller asks for.
  const limit = AbortSignal.timeout.bind(AbortSignal);
  const limits = t.mock.method(AbortSignal, "timeout", () => limit(300));
  const unseen = [
    user(...Array.from({ length: 12 }, (_, at) => file("a.png", `unseen ${at}`, "image/png"))),
  ];
  for (const hooks of [attached, vision]) await hooks["message.items"](call, { messages: unseen });
  limits.mock.restore();
  // The server never answers, so the first questions run into their limit, and the other 8 of the
  // 12 pictures must not be asked about after that.
  assert.equal(calls.length, 4, "a turn doesn't wait for one time limit after another");

  // An image is named by its reference, so a value shaped like a path is refused as not attached.
  const look = vision.tools.look_at_image.execute(
    { image: "../x", question: "?" },
    toolContext(disk.a),
  );
  await assert.rejects(look, /No image "\.\.\/x" is attached/);
});
