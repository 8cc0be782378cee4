// Uploads, conversions and the catalog, on the built server.
import { execFile } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as after } from "node:timers/promises";
import { promisify } from "node:util";
import { createCaller } from "../drill/caller.ts";
import type { Line } from "./lines.ts";
import { compare, timed } from "./measuring.ts";
import { makeFolder, memoryOf, type Program, startShipped, TOKEN } from "./processes.ts";
import { makeWorkbook } from "./workbook.ts";

const authorization = `Bearer ${TOKEN}`;

/**
 * Asks the server for its active workspace, and returns a caller together with the path prefix
 * that the project's requests share.
 */
async function connectTo({ port }: Program) {
  const address = `http://127.0.0.1:${port}`;
  const call = createCaller(() => address, { authorization });
  const { activeId } = await call<{ activeId: string }>("GET /workspaces");
  return { address, call, project: `/workspace/${activeId}` };
}

export async function measureUploads(): Promise<Line[]> {
  await using folder = await makeFolder();
  await using server = await startShipped(folder.path, ["--approval", "auto"], true);
  const { address, call, project } = await connectTo(server);
  // From a process of its own, so that sending doesn't delay the requests that are timed.
  const upload = (file: string) =>
    promisify(execFile)("curl", [
      ...["--fail", "--silent", "--header", `Authorization: ${authorization}`],
      ...["--form", `file=@${file}`, `${address}${project}/inbox`],
    ]);

  /** The longest wait for "GET /health" during the work, and the most memory seen meanwhile. */
  async function watch(work: Promise<unknown>) {
    // Probes the server one request at a time, with 2 ms between rounds, until the work has
    // settled. Only the maxima are kept: waits of 3, 41 and 7 ms give 41.
    let isDone = false;
    const done = work.finally(() => (isDone = true));
    const worst = { waitMs: 0, memory: 0 };
    for (; !isDone; await after(2)) {
      worst.waitMs = Math.max(worst.waitMs, await timed(() => call("GET /health")));
      worst.memory = Math.max(worst.memory, await memoryOf(server, "in all"));
    }
    await done;
    return worst;
  }

  const large = join(folder.path, "large.bin");
  await writeFile(large, randomBytes(100_000_000));
  // Taken once the server is up and before anything is sent, so the upload's share can be told
  // from what the server needs anyway.
  const before = await memoryOf(server, "in all");
  const uploading = await watch(upload(large));

  // Each has bytes of its own, or all four would share one text copy.
  const workbooks = [1, 2, 3, 4].map((number) => join(folder.path, `${number}.xlsx`));
  for (const file of workbooks) await writeFile(file, Buffer.from(await makeWorkbook(file)));
  // All four are sent at once, so the probes meet conversions that compete with each other.
  const converting = await watch(Promise.all(workbooks.map(upload)));

  const waitBeside = (what: string, value: number): Line => ({
    what: `longest wait for GET /health beside ${what}`,
    against: "",
    value,
    unit: "ms",
    aim: { atMost: 50 },
  });
  // The peak during the upload less the level before it: 180 MB before and 400 MB at the peak give
  // 220, within the aim of 250.
  const value = uploading.memory - before;
  return [
    {
      what: "memory that a 100 MB upload adds",
      against: "",
      value,
      unit: "MB",
      aim: { atMost: 250 },
    },
    waitBeside("that upload", uploading.waitMs),
    waitBeside("four conversions", converting.waitMs),
  ];
}

export async function measureCatalog(): Promise<Line[]> {
  await using folder = await makeFolder();
  // Makes 1000 order folders with 50 files each, 50,000 files in all, spread over 40 customers
  // with 25 orders each. Number 83 becomes "Customer 3/Order 83". The tree is complete before the
  // server starts.
  for (let at = 0; at < 1000; at++) {
    const inner = join(folder.path, `Customer ${at % 40}`, `Order ${at}`);
    mkdirSync(inner, { recursive: true });
    for (let file = 0; file < 50; file++) writeFileSync(join(inner, `Letter ${file}.txt`), "");
  }
  await using server = await startShipped(folder.path);
  const { call, project } = await connectTo(server);
  // Opened once and outside the timing, so only the snapshot request is compared with reading the
  // same folder from disk.
  const { session } = await call<{ session: { id: string } }>(`POST ${project}/files/sessions`, {});
  const { ratio, ours, theirs } = await compare(
    7,
    () => timed(() => call(`GET /files/sessions/${session.id}/catalog/snapshot`)),
    () => timed(() => readdir(folder.path, { recursive: true })),
  );
  return [
    {
      what: "time for a catalog page of a 50,000-file tree",
      against: "a recursive fs.readdir",
      value: ratio,
      aim: { atMost: 0.7 },
      from: `${ours.toFixed(0)} / ${theirs.toFixed(0)} ms`,
    },
  ];
}
