/*
 * Times a streamed chat completion fetched through the server against the same chat sent straight
 * to the upstream program that feeds it, and gives one row with their ratio. Both programs run as
 * child processes, and the upstream must be up first, because the server is started with its port.
 * One keep-alive agent and one set of headers serve both routes, so the hop through the server is
 * what the two sides differ by.
 */
import { once } from "node:events";
import { Agent, type IncomingMessage, request } from "node:http";
import type { Line } from "./lines.ts";
import type { Target } from "./load.ts";
import { compare } from "./measuring.ts";
import { makeFolder, startProgram, TOKEN } from "./processes.ts";

const EVENTS = 2000;

/** As long as a conversation that has gone on for a while. */
const CHAT = JSON.stringify({
  model: "zur-5.3-flash",
  stream: true,
  messages: Array.from({ length: 40 }, (_, at) => ({
    role: at % 2 === 0 ? "user" : "assistant",
    content: "Some lines of text. ".repeat(20),
  })),
});

export async function measureModelAnswer(): Promise<Line[]> {
  await using folder = await makeFolder();
  await using upstream = await startProgram("upstream", 1000, EVENTS);
  await using server = await startProgram("signed-in-server", folder.path, upstream.sent, TOKEN);
  const agent = new Agent({ keepAlive: true });
  const headers = {
    authorization: `Bearer ${TOKEN}`,
    "content-type": "application/json",
    "x-ombrelay-session": "ses_1",
    "x-ombrelay-agent": "ombrelay",
  };

  /** Milliseconds until the whole response has arrived. */
  async function ask(target: Target): Promise<number> {
    const began = performance.now();
    const asked = request({ ...target, host: "127.0.0.1", method: "POST", headers, agent });
    const [answer] = (await once(asked.end(CHAT), "response")) as [IncomingMessage];
    let events = 0;
    for await (const piece of answer) events += String(piece).split("\n\n").length - 1;
    // A failed or cut-off answer would end early and count as a fast one, so it stops the
    // measurement instead.
    if (answer.statusCode !== 200 || events !== EVENTS + 1) {
      throw new Error(`${target.path} answered ${answer.statusCode} with ${events} events`);
    }
    return performance.now() - began;
  }

  // With the warm-up, each side is asked 61 times, and 60 pairs count.
  const times = await compare(
    60,
    () => ask({ port: server.sent, path: "/brivane/v1/chat/completions" }),
    () => ask({ port: upstream.sent, path: "/v1/chat/completions" }),
  );
  agent.destroy();
  return [
    {
      what: `a streamed model answer of ${EVENTS} events through the gateway, total time`,
      against: "direct",
      value: times.ratio,
      from: `${times.ours.toFixed(1)} : ${times.theirs.toFixed(1)} ms`,
      aim: { atMost: 1.1 },
    },
  ];
}
