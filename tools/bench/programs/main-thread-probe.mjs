// Loaded into a program with --import: prints its processor time and memory whenever it gets SIGUSR2.
// With WATCH_PAUSES it also prints the main thread's longest pause since the signal before.
import { monitorEventLoopDelay } from "node:perf_hooks";

const delays = monitorEventLoopDelay({ resolution: 1 });

process.on("SIGUSR2", () => {
  const { user, system } = process.cpuUsage();
  const reading = {
    cpuMs: (user + system) / 1000,
    megabytes: process.memoryUsage.rss() / 2 ** 20,
    pauseMs: delays.max / 1e6,
  };
  delays.reset();
  // Only on request: the watching takes processor time itself.
  if (process.env.WATCH_PAUSES) delays.enable();
  process.stdout.write(`probe: ${JSON.stringify(reading)}\n`);
});
