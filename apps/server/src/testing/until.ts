import { setTimeout as wait } from "node:timers/promises";
import { waitLimitMs } from "desktop-stand-in";

type Read<Value> = Value | undefined | null | false;

/** Returns the first value that is not undefined, null or false. */
export async function until<Value>(read: () => Read<Value> | Promise<Read<Value>>): Promise<Value> {
  const began = Date.now();
  while (Date.now() - began < waitLimitMs()) {
    const value = await read();
    if (value) return value;
    await wait(20);
  }
  throw new Error("It never came to be.");
}
