// The built server's engine proxy: its rate, the delay it adds to an event, and its rate beside
// open streams.
import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import { createInterface } from "node:readline";
import type { Line } from "./lines.ts";
import { openLoad, type Target } from "./load.ts";
import { compare, median, quantile } from "./measuring.ts";
import {
  beforeEngine,
  makeFolder,
  startProgram,
  startShipped,
  startUsualProxy,
  TOKEN,
} from "./processes.ts";

const CONNECTIONS = 32;
const ROUND_MS = 400;

/** What a window asks: as a client, naming its project's folder. */
const asWindow = (folder: string) => ({
  authorization: `Bearer ${TOKEN}`,
  "x-opencode-directory": encodeURIComponent(folder),
  accept: "application/json",
});

/**
 * Both proxies stand before the same upstream and get the same request, so the ratio shows the
 * proxies' difference. What is held with `await using` is released in reverse order: the proxies,
 * then the upstream, then the folder.
 */
export async function measureRate(): Promise<Line[]> {
  await using folder = await makeFolder();
  await using upstream = await startProgram("upstream", 1000);
  await using usual = await startUsualProxy(upstream.sent);
  await using shipped = await startShipped(folder.path, beforeEngine(upstream.sent));
  const headers = asWindow(folder.path);
  const open = (port: number) =>
    openLoad({ port, path: "/opencode/session/ses_1", headers }, CONNECTIONS);

  const [ours, theirs] = [await open(shipped.port), await open(usual.port)];
  // Warm-up, so that both have compiled their hot code.
  await ours.askTimes(20_000);
  await theirs.askTimes(20_000);
  const rates = await compare(
    30,
    () => ours.askFor(ROUND_MS),
    () => theirs.askFor(ROUND_MS),
  );
  ours.close();
  theirs.close();
  return [
    {
      what: `requests a second through the engine proxy (${CONNECTIONS} connections, 1 KB)`,
      against: "http-proxy before the same upstream",
      value: rates.ratio,
      from: `${rates.ours.toFixed(0)} : ${rates.theirs.toFixed(0)}`,
      aim: { atLeast: 1.3 },
    },
  ];
}

/**
 * At 4 ms between events, 2000 of them take at least 8 seconds to arrive.
 */
const EVENTS = 2000;
export const MS_BETWEEN_EVENTS = 4;

export async function measureEventDelay(): Promise<Line[]> {
  await using folder = await makeFolder();
  await using upstream = await startProgram("upstream", MS_BETWEEN_EVENTS);
  await using shipped = await startShipped(folder.path, beforeEngine(upstream.sent));
  const target = { port: shipped.port, path: "/opencode/event", headers: asWindow(folder.path) };
  return await addedEventDelay(upstream.sent, target, "through the proxy");
}

/**
 * Reads one upstream's events twice at the same time, directly and through the proxy, and
 * subtracts the arrival times. Both are taken in this process, so they share a clock.
 */
export async function addedEventDelay(
  upstream: number,
  proxy: Target,
  how: string,
): Promise<Line[]> {
  const direct = await readEvents({ port: upstream, path: "/event" });
  const proxied = await readEvents(proxy);
  await Promise.all([direct.seen(EVENTS), proxied.seen(EVENTS)]);
  direct.close();
  proxied.close();

  const added: number[] = [];
  for (const [event, at] of proxied.arrivals) {
    // The direct stream opens first and may hold events that the proxied one never saw, and either
    // may run on longer. Events are therefore paired by their text, not by position, and unpaired
    // ones are left out.
    const early = direct.arrivals.get(event);
    if (early !== undefined) added.push(at - early);
  }
  // The first ones pass code that the runtime hasn't compiled yet.
  const settled = added.slice(EVENTS / 4);
  const against = "the same stream read directly";
  return [
    {
      what: `added delay of an event ${how}, median`,
      against,
      value: median(settled),
      unit: "ms",
      aim: { atMost: 0.3 },
    },
    {
      what: `added delay of an event ${how}, 99th percentile`,
      against,
      value: quantile(settled, 0.99),
      unit: "ms",
      aim: { atMost: 2 },
    },
  ];
}

async function readEvents({ port, path, headers }: Target) {
  // Without a shared agent each stream has a connection of its own.
  const request = get({ port, host: "127.0.0.1", path, headers, agent: false });
  const [response] = (await once(request, "response")) as [IncomingMessage];
  const arrivals = new Map<string, number>();
  const lines = createInterface({ input: response });
  // Skips the blank line that ends an event. Lines are the keys, so two equal ones would count as
  // one and keep only the later time; the upstream's numbering prevents that.
  lines.on("line", (line) => line && arrivals.set(line, performance.now()));
  return {
    arrivals,
    async seen(count: number) {
      // One chunk can bring several lines before this resumes, so the size is checked again
      // instead of counting wake-ups.
      while (arrivals.size < count) await once(lines, "line");
    },
    close(): void {
      // Destroying the request makes the response fail, and an error event without a listener
      // would end the process.
      lines.once("error", () => {}); // that it was cut off
      request.destroy();
    },
  };
}

const STREAMS = 200;

export async function measureBesideStreams(): Promise<Line[]> {
  await using folder = await makeFolder();
  await using upstream = await startProgram("upstream", 1000);
  await using shipped = await startShipped(folder.path, beforeEngine(upstream.sent));
  const target = {
    port: shipped.port,
    path: "/opencode/session/ses_1",
    headers: asWindow(folder.path),
  };
  const load = await openLoad(target, CONNECTIONS);
  await load.askTimes(20_000);
  // Both sides put the same load on the same server; "ours" is the one with the streams open. A
  // ratio of 0.8 means that a fifth of the rate is lost.
  const rates = await compare(
    12,
    async () => {
      const { port } = shipped;
      await using _ = await startProgram("open-streams", port, "/opencode/event", TOKEN, STREAMS);
      // The await matters: the streams' process is stopped when this function is left, so
      // returning the bare promise would close the streams before the load had run.
      return await load.askFor(ROUND_MS);
    },
    () => load.askFor(ROUND_MS),
  );
  load.close();
  return [
    {
      what: `requests a second beside ${STREAMS} open event streams`,
      against: "without the streams",
      value: rates.ratio,
      from: `${rates.ours.toFixed(0)} : ${rates.theirs.toFixed(0)}`,
      aim: { atLeast: 0.8 },
    },
  ];
}
