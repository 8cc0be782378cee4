// What telemetry costs the engine proxy: the reading of events, the spans, and a relay that hangs.
import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import type { TelemetryLevel } from "@ombrelay/telemetry";
import type { Line } from "./lines.ts";
import { openLoad } from "./load.ts";
import { asRatioOfTimes, compare, timed } from "./measuring.ts";
import { makeFolder, memoryOf, startProgram, TOKEN } from "./processes.ts";
import { addedEventDelay, MS_BETWEEN_EVENTS } from "./proxy.ts";

const TOKEN_EVENTS = 20_000;
const REQUESTS = 100_000;
const CONNECTIONS = 32;
const ROUND_MS = 400;
const CHAT = "/opencode/session/ses_1";
/**
 * Sent with the requests to the server under test, whatever their method or path.
 */
const headers = { authorization: `Bearer ${TOKEN}`, "x-brivane-member": TOKEN };

/**
 * The three are awaited in turn, and each disposes its servers before it returns, so no
 * measurement runs beside the servers of another.
 */
export const measureTelemetry = async (): Promise<Line[]> => [
  ...(await measureOpenMessage()),
  ...(await measureRates()),
  await measureHangingRelay(),
];

async function startServer(level: TelemetryLevel, relayMode: "answers" | "hangs" = "answers") {
  // Holds what has been started so far. If a later start fails, leaving the function disposes the
  // earlier ones.
  await using parts = new AsyncDisposableStack();
  const folder = parts.use(await makeFolder());
  // The engine and the relay start first, because the server is given what each of them sent, and
  // the engine's value is also returned for callers that reach it directly.
  const engine = parts.use(await startProgram("upstream", MS_BETWEEN_EVENTS)).sent;
  const relay = parts.use(await startProgram("relay", relayMode)).sent;
  const { child, sent: port } = parts.use(
    await startProgram("reporting-server", folder.path, TOKEN, engine, relay, level),
  );
  // Moving empties "parts", so the disposal at the end of this function finds nothing to stop. The
  // new stack is itself the returned object, so a caller's "await using" disposes the server,
  // relay, engine and folder, in that order.
  return Object.assign(parts.move(), { child, port, engine });
}

async function measureOpenMessage(): Promise<Line[]> {
  await using server = await startServer("performance");
  const { port, engine } = server;
  // Posts a prompt, so that a message is open when the delays are taken. Reading the text waits
  // for the whole answer.
  await (
    await fetch(`http://127.0.0.1:${port}${CHAT}/prompt_async`, { method: "POST", headers })
  ).text();
  const delays = await addedEventDelay(
    engine,
    { port, path: "/opencode/event", headers },
    "with a message open",
  );

  const readTokens = (path: string) => () =>
    timed(async () => {
      // Both paths go through the same server and ask for the same number of tokens, so the ratio
      // shows what the reading adds.
      const request = get({
        port,
        host: "127.0.0.1",
        path,
        headers: { ...headers, "x-tokens": TOKEN_EVENTS },
      });
      // If the request emits an error instead, "once" rejects, so a refused connection ends the
      // measurement and doesn't hang it.
      const [response] = (await once(request, "response")) as [IncomingMessage];
      if (response.statusCode !== 200) throw new Error(`${path} answered ${response.statusCode}`);
      // The body is thrown away, but it has to flow: without "resume" the end would never come.
      await once(response.resume(), "end");
    });
  const times = await compare(20, readTokens("/opencode/event"), readTokens("/opencode/other"));
  return [
    ...delays,
    {
      what: `time of a stream of ${TOKEN_EVENTS} token events that telemetry reads`,
      against: "the same stream, not read",
      ...asRatioOfTimes(times),
      aim: { atMost: 1.15 },
    },
  ];
}

/** The span of a GET is only held for a later error; that of any other request is sent. */
async function measureRates(): Promise<Line[]> {
  await using reporting = await startServer("performance");
  await using silent = await startServer("off");
  const lines: Line[] = [];
  for (const method of ["GET", "PATCH"]) {
    // The connections stay open through all the rounds of a method, so opening them isn't part of
    // a rate.
    const open = (port: number) => openLoad({ port, method, path: CHAT, headers }, CONNECTIONS);
    const [ours, theirs] = [await open(reporting.port), await open(silent.port)];
    // These requests aren't counted. They let both servers compile their hot code before the first
    // round.
    for (const load of [ours, theirs]) await load.askTimes(20_000);
    const rates = await compare(
      30,
      () => ours.askFor(ROUND_MS),
      () => theirs.askFor(ROUND_MS),
    );
    for (const load of [ours, theirs]) load.close();
    // More is better here, so the aim is a lower limit: 9,000 requests beside 10,000 give 0.9,
    // which just meets it.
    lines.push({
      what: `${method} requests a second at "performance", with a relay`,
      against: 'at "off"',
      value: rates.ratio,
      from: `${rates.ours.toFixed(0)} : ${rates.theirs.toFixed(0)}`,
      aim: { atLeast: 0.9 },
    });
  }
  return lines;
}

async function measureHangingRelay(): Promise<Line> {
  // PATCH is used below because its spans are sent; those of GET requests would be held and would
  // hardly reach the relay.
  await using server = await startServer("performance", "hangs");
  const load = await openLoad(
    { port: server.port, method: "PATCH", path: CHAT, headers },
    CONNECTIONS,
  );
  // Until the first send has loaded its library.
  await load.askFor(5000);
  // Read after the five seconds above, so that what the first sends load isn't taken for growth.
  const before = await memoryOf(server, "in use");
  await load.askTimes(REQUESTS);
  const after = await memoryOf(server, "in use");
  load.close();
  // 5 MB over 100,000 requests is about 50 bytes for each, so a server that kept every unsent span
  // would miss the aim.
  return {
    what: `growth of memory in ${REQUESTS} requests, with a relay that never answers`,
    against: "before them",
    value: after - before,
    unit: "MB",
    aim: { atMost: 5 },
  };
}
