// Loaded into a process with --import, or into a page: an hour passes in two minutes there. All that
// load it agree on the time, which QUICK_SINCE anchors.
const SPEED = 30;

const { now } = Date;
const since = Number(process.env.QUICK_SINCE ?? now());
Date.now = () => Math.round(since + (now() - since) * SPEED);

// Shorter ones are time limits, which take as long as ever.
const shortestMs = { setInterval: 3000, setTimeout: globalThis.window ? 3000 : 600_000 };
for (const [name, shortest] of Object.entries(shortestMs)) {
  const start = globalThis[name];
  globalThis[name] = (run, ms, ...args) => start(run, ms < shortest ? ms : ms / SPEED, ...args);
}
