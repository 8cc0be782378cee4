// What ships beside the least that Node can serve.
import type { Line } from "./lines.ts";
import { openLoad } from "./load.ts";
import { compare } from "./measuring.ts";
import {
  beforeEngine,
  makeFolder,
  memoryOf,
  type Program,
  startEmpty,
  startProgram,
  startShipped,
  TOKEN,
} from "./processes.ts";

const AGAINST = "Node with an empty HTTP server";

export async function measureStart(): Promise<Line[]> {
  await using folder = await makeFolder();
  const timeOf = async (starting: Promise<Program>) => {
    await using program = await starting;
    return program.startMs;
  };
  const times = await compare(
    25,
    () => timeOf(startShipped(folder.path)),
    () => timeOf(startEmpty()),
  );
  return [
    {
      what: 'from process start to the first "GET /health", what ships',
      against: AGAINST,
      value: times.ratio,
      from: `${times.ours.toFixed(0)} : ${times.theirs.toFixed(0)} ms`,
      aim: { atMost: 2.5 },
    },
  ];
}

const REQUESTS = 100_000;

export async function measureMemory(): Promise<Line[]> {
  await using folder = await makeFolder();
  await using upstream = await startProgram("upstream", 1000);
  await using shipped = await startShipped(folder.path, beforeEngine(upstream.sent), true);
  await using empty = await startEmpty(true);
  const both = async () => [await memoryOf(shipped), await memoryOf(empty)] as const;

  const [ownBefore, emptyBefore] = await both();
  const headers = { authorization: `Bearer ${TOKEN}` };
  for (const { port } of [shipped, empty]) {
    const load = await openLoad({ port, path: "/opencode/session/ses_1", headers }, 32);
    await load.askTimes(REQUESTS);
    load.close();
  }
  const [ownAfter, emptyAfter] = await both();
  const from = (own: number, other: number) => `${own.toFixed(0)} - ${other.toFixed(0)}`;
  return [
    {
      what: "memory after the start, more than",
      against: AGAINST,
      value: ownBefore - emptyBefore,
      unit: "MB",
      from: from(ownBefore, emptyBefore),
      aim: { atMost: 60 },
    },
    {
      what: `memory after ${REQUESTS} requests, more than`,
      against: AGAINST,
      value: ownAfter - emptyAfter,
      unit: "MB",
      from: from(ownAfter, emptyAfter),
      aim: { atMost: 60 },
    },
  ];
}
