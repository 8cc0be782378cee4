/*
 * Checks which model askAboutImage picks, with a stub engine client and a fake local server that
 * answers both the lookup of the organisation's choice and the question itself.
 */
import assert from "node:assert/strict";
import { join, relative } from "node:path";
import { test } from "node:test";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { attachmentsDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import { createPresentContext } from "../present/feature.ts";
import { fakeLocalServer } from "../testing/fake-server.ts";
import { createMemberDisk } from "../testing/member-disk.ts";
import { askAboutImage } from "./ask-about-image.ts";

test("an image goes to the organisation's choice of model, as long as that sees", async (t) => {
  const disk = await createMemberDisk();
  t.after(disk.remove);
  // "blind" has neither attachment nor modalities, so it is dropped and "first" is the fallback.
  const models = { blind: {}, first: { attachment: true }, second: { attachment: true } };
  const client = { call: async () => ({ data: { provider: { brivane: { models } } } }) };
  // Object.assign returns process.env itself, the object in which fakeLocalServer sets its address
  // later.
  const env = Object.assign(process.env, disk.env);
  const context = createPresentContext({ directory: disk.a, client }, env);
  const image = await disk.put(relative(disk.home, join(attachmentsDirFor(disk.a, env), "a.png")));

  for (const [model, asked] of [
    [{ chat: "second", image: "eyes" }, "eyes"],
    [{ chat: "second" }, "second"],
    [{ chat: "blind" }, "first"],
    [null, "first"],
  ] as const) {
    // Only the question's body names a model. The reply echoes that name, so the answer tells
    // which model was asked.
    await fakeLocalServer(t, (body) => {
      const { model: content, max_tokens } = fieldsOf(body);
      if (content) assert.ok(Number(max_tokens) < 32_000, "a description has a small reply limit");
      return Response.json(content ? { choices: [{ message: { content } }] } : { model });
    });
    assert.equal(await askAboutImage(context, image, "What is it?"), asked);
  }
});
