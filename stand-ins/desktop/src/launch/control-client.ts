// Reads and drives a running app from another process.
import { setTimeout as pause } from "node:timers/promises";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { patient } from "../patience.ts";
import type { Controls } from "../remote/controls.ts";
import type { Shown, ShownOf, WindowState } from "../remote/messages.ts";

type Remote = {
  [Name in keyof Controls]: (
    ...args: Parameters<Controls[Name]>
  ) => Promise<Awaited<ReturnType<Controls[Name]>>>;
};
export type Control = ReturnType<typeof connectControl>;

const POLL_MS = 25;
const QUIET_WAIT_LIMIT_MS = 30_000;

/** How long a test waits for what the app does by itself. */
export const waitLimitMs = () => patient(QUIET_WAIT_LIMIT_MS);

/** `address` is the `control` of the app's report. It stays valid when the app relaunches. */
export function connectControl(address: string) {
  async function call(name: string, args: unknown[]) {
    const response = await fetch(address, { method: "POST", body: JSON.stringify({ name, args }) });
    if (!response.ok) throw new Error(`The app's control answered ${response.status}.`);
    const { value, error } = (await response.json()) as { value?: unknown; error?: string };
    if (error !== undefined) throw new Error(error);
    return value;
  }

  const taken = new Set<string>();
  const waiting = {
    /** Waits for the oldest entry of this kind that fits and that no earlier call has returned. */
    nextShown: <Kind extends Shown["kind"]>(kind: Kind, fits = (_: ShownOf<Kind>) => true) =>
      waitFor(`a ${kind} to be shown`, async () => {
        const keyOf = ({ open: _, ...entry }: Shown) => JSON.stringify(entry);
        const found = ((await call("shown", [])) as ShownOf<Kind>[]).find(
          (entry) => entry.kind === kind && !taken.has(keyOf(entry)) && fits(entry),
        );
        if (found) taken.add(keyOf(found));
        return found;
      }),
    waitForWindow: (fits: (window: WindowState) => unknown) =>
      waitFor("a window", async () => ((await call("windows", [])) as WindowState[]).find(fits)),
  };

  return new Proxy(waiting as typeof waiting & Remote, {
    get(target, name) {
      if (typeof name === "symbol" || name in target || name === "then") {
        return Reflect.get(target, name);
      }
      return (...args: unknown[]) => call(name, args);
    },
  });
}

/** Asks again and again until `look` returns something. */
export async function waitFor<Found>(what: string, look: () => Found | Promise<Found>) {
  const began = steadyNow();
  while (steadyNow() - began < waitLimitMs()) {
    const found = await look();
    if (found) return found;
    await pause(POLL_MS);
  }
  throw new Error(`Waited in vain for ${what}.`);
}
