/*
 * Publishes the example pages in one cloud, stops it, and starts a second one on the same file.
 * What the second holds can therefore only have come from that file, and the checks cover content,
 * access and who owns which record.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { MEMBERS } from "../members.ts";
import { startCloud } from "../start-cloud.ts";
import { publishExamples } from "./examples.ts";

test("the next cloud has the published pages, with their owners and records", async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), "cloud-"));
  const artifactsFile = join(folder.path, "artifacts");
  const first = await startCloud({ artifactsFile });
  const links = publishExamples(first.artifacts);
  await first.stop();

  const next = await startCloud({ artifactsFile });
  await next.stop();
  const [ada, bo] = MEMBERS;
  const open = (member: typeof ada, link: string) =>
    next.artifacts.open({ member, organization: member.organizations[1]! }, link.slice(-36));
  const { files, records } = open(ada, links.poll);
  assert.match(String(files.get("index.html")?.bytes), /Lunch on Friday/);
  // Refused only if the restored answer is recognised as Ada's own, which needs the same member
  // object as before.
  assert.throws(() => records.add(ada, "answers", {}), /a record here already/);
  assert.equal(open(bo, links.forbidden).title, "Draft");
  assert.throws(() => open(ada, links.forbidden), /isn't shared/);
});
