/*
 * Reports the median of the figures that the started program sends back as one array; the
 * measuring itself happens in that program.
 */
import type { Line } from "./lines.ts";
import { median } from "./measuring.ts";
import { startProgram } from "./processes.ts";

export async function measureGuards(): Promise<Line[]> {
  await using calls = await startProgram<number[]>("guard-calls");
  return [
    {
      what: "what the folder guards add to a file tool's call, median",
      against: "the call without them",
      value: median(calls.sent),
      unit: "ms",
      aim: { atMost: 0.3 },
    },
  ];
}
