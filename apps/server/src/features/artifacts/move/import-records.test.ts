/*
 * Runs importMovedRecords against a fake port and a sleep that only notes how long it was asked to
 * wait. importOf builds the page through pageFromEntries, so the planning of batches is covered as
 * well. `sent` gets the number of records of each attempt, and the scripted answers are used up
 * before the port begins to accept.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CloudAnswer } from "../../../core/desktop-slots/artifacts-port.ts";
import { pageFromEntries } from "./bundle-page.ts";
import { importMovedRecords } from "./import-records.ts";

/** Imports a page with these documents. The cloud first gives `answers`, and then takes every batch. */
async function importOf(documents: string[], answers: CloudAnswer[] = []) {
  const entries = documents.map((text, at) => [`db/notes/n${at}.json`, Buffer.from(text)] as const);
  // The call in the page's code is what makes it keep data; without it the documents would all
  // count as unmapped.
  const page = pageFromEntries(
    "p",
    new Map([["files/index.html", Buffer.from('c.use("db")')], ...entries]),
  );
  const [sent, waits] = [[] as number[], [] as number[]];
  const port = {
    memberId: () => "ada",
    async importRecords(_id: string, { collections }: { collections: Record<string, unknown[]> }) {
      const created = collections["notes"]?.length ?? 0;
      sent.push(created);
      const notes = { created, kept: 0, refused: 0, refusedKeys: [] };
      return answers.shift() ?? { status: 200, json: { collections: { notes } } };
    },
  };
  return {
    ...(await importMovedRecords(port, page, "a", async (ms) => waits.push(ms))),
    sent,
    waits,
  };
}

const small = (count: number) => Array<string>(count).fill("{}");
/**
 * The text alone fills the given size, so ofKib(256) is a few bytes over a record's limit of 256
 * KiB.
 */
const ofKib = (kib: number) => JSON.stringify({ text: "a".repeat(kib * 1024) });
const busy = (seconds: number) => ({
  status: 429,
  json: { message: `Try again in ${seconds} seconds.` },
});

test("records go in batches that the cloud takes, and those that stay behind are counted", async () => {
  assert.deepEqual((await importOf(small(501))).sent, [500, 1]);
  // Three documents of 200 KiB fit in a batch of 768 KiB and the fourth opens another. "[]" is no
  // plain object and "{" is no JSON, so both are unmapped.
  const { sent, waits, ...result } = await importOf([
    ...Array(4).fill(ofKib(200)),
    ofKib(256),
    "[]",
    "{",
  ]);
  assert.deepEqual(sent, [3, 1]);
  assert.deepEqual(result, {
    created: 4,
    kept: 0,
    refused: 1,
    unmapped: 2,
    unsent: 0,
    reasons: { too_large: 1 },
    stopped: null,
    complete: true,
  });
});

test("a short rate limit is waited out, and any other refusal stops the import", async () => {
  // Three waits are allowed, so a fourth busy answer ends the import. A wait of 90 seconds is over
  // the longest one and isn't begun.
  for (const [answers, stopped, waited] of [
    [[busy(30), busy(30), busy(30)], null, 3],
    [[busy(30), busy(30), busy(30), busy(30)], "rate_limited", 3],
    [[busy(90)], "rate_limited", 0],
    [[{ status: 403, json: { error: "owner_only" } }], "owner_only", 0],
    [[{ status: 200, json: {} }], "import_failed", 0],
  ] as const) {
    const result = await importOf(small(501), [...answers]);
    // The first batch fails and the second is never sent, so all 501 records are unsent.
    assert.deepEqual(
      [result.stopped, result.unsent, result.waits],
      [stopped, stopped ? 501 : 0, Array(waited).fill(30_000)],
    );
  }
});
