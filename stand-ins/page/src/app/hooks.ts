// Hooks that most features need.
import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import { useApp } from "./context.ts";
import { useStore } from "./store.ts";

export type Load<Value> = { value?: Value; error?: unknown; reload(): Promise<void> };

/** Loads a value, and again when `key` changes. The last value stays during a `reload`. */
export function useLoad<Value>(load: () => Promise<Value>, key: unknown = ""): Load<Value> {
  const [result, setResult] = useState<{ key: unknown; value?: Value; error?: unknown }>();
  const latest = useRef({ load, key, turn: 0 });
  Object.assign(latest.current, { load, key });

  const reload = useCallback(async () => {
    const { key } = latest.current;
    const turn = ++latest.current.turn;
    const next = await latest.current.load().then(
      (value) => ({ value }),
      (error: unknown) => ({ error }),
    );
    if (turn === latest.current.turn) setResult({ key, ...next });
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `reload` reads the key through the ref
  useEffect(() => void reload(), [key]);

  return result && result.key === key ? { ...result, reload } : { reload };
}

/**
 * Does the work now, whenever the window gets the focus, and `everyMs` after each run. Nobody asked
 * for it, so a failure goes to the log and the next run tries again.
 */
export function useRepeat(work: () => Promise<unknown>, everyMs: number) {
  const doWork = useEffectEvent(work);
  useEffect(() => {
    const stopped = new AbortController();
    let timer: number | undefined;
    let isRunning = false;
    async function run() {
      if (isRunning) return;
      isRunning = true;
      clearTimeout(timer);
      await doWork().catch((error) => console.warn(`[brivane] background work failed: ${error}`));
      isRunning = false;
      if (!stopped.signal.aborted) timer = window.setTimeout(run, everyMs);
    }
    void run();
    window.addEventListener("focus", run, { signal: stopped.signal });
    return () => {
      stopped.abort();
      clearTimeout(timer);
    };
  }, [everyMs]);
}

/** The project on screen, else any: the routes of the app's own settings only need one to exist. */
export function useProject() {
  const { projects, place } = useApp();
  useStore(projects.list);
  return projects.find(useStore(place).projectId) ?? projects.usual();
}
