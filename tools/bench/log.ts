// The main log scrubs every line on the thread that draws the windows, whatever the line holds.
import { scrubLogText } from "../../apps/desktop/shell/log/scrub.ts";
import type { Line } from "./lines.ts";
import { compare } from "./measuring.ts";

/** A beginning and what repeats after it: each keeps one of the patterns searching in vain. */
const HARD_LINES: [start: string, repeated: string][] = [
  ["", "a."],
  ["", "a://b:"],
  ["", "token"],
  ["", "eyJ-"],
  ["", "a="],
  ["", "\\"],
  ["cookie", " "],
  ["token", " :"],
  ['token="', "\\a"],
  ['token=\\"', "\\\\a"],
  ["", 'token=\\"a '],
  ["", "GET /workspace/ws_1/opencode/session 200 3ms\n"],
];

export async function measureLogScrub(): Promise<Line[]> {
  const results = [];
  for (const [start, repeated] of HARD_LINES) {
    const timed = (length: number, times: number) => async () => {
      // The runtime joins a built string at its first use, which would count as scrubbing.
      const line = Buffer.from(`${start.padEnd(length, repeated)}.`).toString();
      const began = performance.now();
      for (let done = 0; done < times; done++) scrubLogText(line);
      return (performance.now() - began) / times;
    };
    results.push(await compare(15, timed(1_000_000, 1), timed(10_000, 100)));
  }
  const worst = results.reduce((a, b) => (b.ratio > a.ratio ? b : a));
  const slowest = Math.max(...results.map(({ ours }) => ours));
  return [
    {
      what: `scrubbing a log line of 1 MB, the worst of ${results.length} hard kinds`,
      against: "a line of 10 KB",
      value: worst.ratio,
      aim: { atMost: 200 },
      from: `at most ${slowest.toFixed(0)} ms`,
    },
  ];
}
