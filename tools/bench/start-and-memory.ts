// The built server's start-up time and memory, compared with minimal Node servers.
import type { Line } from "./lines.ts";
import { openLoad } from "./load.ts";
import { asRatioOfTimes, compare } from "./measuring.ts";
import {
  beforeEngine,
  makeFolder,
  memoryOf,
  type Program,
  startEmpty,
  startProgram,
  startShipped,
  startUsualProxy,
  TOKEN,
} from "./processes.ts";

const AGAINST = "Node with an empty HTTP server";

export async function measureStart(): Promise<Line[]> {
  await using folder = await makeFolder();
  // Takes a start that is already under way. The result is the time that the program itself
  // carries, so the waiting here adds nothing to it.
  const timeOf = async (starting: Promise<Program>) => {
    // Disposed when the function returns, which is after startMs has been read.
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
      ...asRatioOfTimes(times),
      aim: { atMost: 2.5 },
    },
  ];
}

const REQUESTS = 100_000;
/** After these the runtime has compiled the hot code, and every connection is open. */
const FIRST_REQUESTS = 10_000;

export async function measureMemory(): Promise<Line[]> {
  await using folder = await makeFolder();
  // Disposal goes in the reverse order of these lines, so both proxies are gone before the
  // upstream that they pass requests to.
  await using upstream = await startProgram("upstream", 1000);
  await using shipped = await startShipped(folder.path, beforeEngine(upstream.sent), true);
  await using empty = await startEmpty(true);
  await using usual = await startUsualProxy(upstream.sent, true);

  const headers = { authorization: `Bearer ${TOKEN}` };
  // Resolves when all the requests are done, and closes its connections, so that the next reading
  // of memory isn't taken under load.
  async function ask({ port }: Program, requests: number): Promise<void> {
    const load = await openLoad({ port, path: "/opencode/session/ses_1", headers }, 32);
    await load.askTimes(requests);
    load.close();
  }
  async function moreThan(
    program: Program,
    what: string,
    against: string,
    atMost: number,
  ): Promise<Line> {
    // The difference is in megabytes: 140 for what ships and 90 for the other give a value of 50,
    // shown as "140 - 90".
    const [own, other] = [await memoryOf(shipped, "in all"), await memoryOf(program, "in all")];
    const from = `${own.toFixed(0)} - ${other.toFixed(0)}`;
    return { what, against, value: own - other, unit: "MB", from, aim: { atMost } };
  }

  // Has to come before the first request, since it tells what the servers hold after their start
  // alone.
  const atFirst = await moreThan(empty, "memory after the start, more than", AGAINST, 60);
  await ask(shipped, FIRST_REQUESTS);
  // The base for the growth. It is read after 10,000 requests, and the 90,000 that follow bring
  // this server to the same 100,000 that the usual proxy gets.
  const early = await memoryOf(shipped, "in use");
  await ask(shipped, REQUESTS - FIRST_REQUESTS);
  // Most of it is the runtime's space for young objects, which an empty server never fills.
  await ask(usual, REQUESTS);
  const atLast = await moreThan(
    usual,
    `memory after ${REQUESTS} requests, more than`,
    "http-proxy after the same requests",
    40,
  );
  // Compared with the earlier reading "in use", not with the figures "in all" of the two rows
  // above. If memory has shrunk the value is negative and meets the aim.
  const late = await memoryOf(shipped, "in use");
  return [
    atFirst,
    atLast,
    {
      what: "growth of the memory in use",
      against: `after the first ${FIRST_REQUESTS} of them`,
      value: late - early,
      unit: "MB",
      from: `${late.toFixed(0)} - ${early.toFixed(0)}`,
      // This much variation occurs without a leak.
      aim: { atMost: 5 },
    },
  ];
}
