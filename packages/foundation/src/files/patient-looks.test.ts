/*
 * Drives createPatientLooks, mostly with a made-up link reader in place of the disk, so that a
 * drive can be silent, slow or linked at will. Looks made through one instance share its three
 * turns, and a silent one keeps its turn. The limits run in real time: 1500 ms for an answer, 1000
 * ms for a turn.
 */
import assert from "node:assert/strict";
import { stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname } from "node:path";
import { test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { createPatientLooks } from "./patient-looks.ts";
import { blockFor } from "./private-files.ts";

/** A disk on which the silent paths never answer, nor anything below them. */
function diskWith({ silent, links = {} }: { silent: string[]; links?: Record<string, string> }) {
  const asked: string[] = [];
  const look = createPatientLooks(async (path) => {
    asked.push(path);
    if (silent.includes(path)) await new Promise(() => {});
    return links[path];
  });
  return { asked, look: (path: string) => look(path, async () => path) };
}

test("however many folders lie on silent drives, the others are found", async () => {
  const { asked, look } = diskWith({
    silent: ["/nas", "/home/me/far"],
    links: { "/home/me/moved": "/nas/moved", "/home/me/near": "../you" },
  });
  for (let count = 0; count < 50; count += 1) {
    for (const place of ["/nas/site", "/home/me/far/site", "/home/me/moved/site"]) {
      look(`${place}${count}`).catch(() => {});
    }
  }
  for (const found of ["/home/me/site", "/home/me/near/site"]) {
    assert.equal(await look(found), found);
  }
  // Only the silent folder itself may be asked; a look at something below it would take another of
  // the three turns.
  assert.deepEqual(
    asked.filter((path) => ["/nas", "/home/me/far"].includes(dirname(path))),
    [],
  );
});

test("a silent drive is waited for once, and one that can't be asked isn't called silent", async () => {
  const { look } = diskWith({ silent: ["/a", "/b", "/c"] });
  const isSilent = { code: "ETIMEDOUT", wasAsked: true };
  await Promise.all(
    ["/a/1", "/b/1", "/c/1"].map((folder) => assert.rejects(look(folder), isSilent)),
  );
  const began = performance.now();
  await assert.rejects(look("/a/2"), isSilent);
  assert.ok(performance.now() - began < 500);
  // The three silent drives hold all turns, so even "/" gets none within 1000 ms, and the error
  // says that nothing was asked.
  await assert.rejects(look("/home/site"), { code: "ETIMEDOUT", wasAsked: false });
});

test("a drive isn't called silent because this thread was busy", async () => {
  const look = createPatientLooks();
  const found = look(tmpdir(), () => stat(tmpdir()));
  await new Promise(setImmediate);
  // Longer than the 1500 ms of patience, so a timer that is running is overdue before the answer
  // can be taken in.
  blockFor(2000);
  assert.ok(await found);
});

test("a slow drive isn't called silent because many folders are looked at in turn", async () => {
  const look = createPatientLooks(async () => undefined);
  // The last one gets its turn after 700 ms.
  const looks = [700, 700, 700, 1200].map((ms) => look(`/nas/${ms}`, () => setTimeout(ms, ms)));
  // The fourth ends after about 1900 ms, yet its patience counts from its turn, and 1200 ms is
  // within 1500.
  assert.deepEqual(await Promise.all(looks), [700, 700, 700, 1200]);
});

test("whoever can wait for a drive to wake finds what is on it", async () => {
  const look = createPatientLooks(async (path) => {
    if (path === "/nas") await setTimeout(1700);
    return undefined;
  });
  const find = async () => "found";
  const found = look("/nas/site", find, 5000);
  // Joins the same running look at "/nas", but gives up after 1500 ms without ending it for the
  // first caller.
  await assert.rejects(look("/nas/other", find), { code: "ETIMEDOUT" });
  assert.equal(await found, "found");
});

test("links that lead round in a circle end", async () => {
  // "/a" leads to "/b/c", and "/b" back to "/a/d", until the 40 links of one walk are used up.
  const { look } = diskWith({ silent: [], links: { "/a": "b/c", "/b": "a/d" } });
  assert.equal(await look("/a/site"), "/a/site");
});
