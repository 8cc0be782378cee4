// Ends a view's page and its processes. Closing a page doesn't end a renderer that is stuck in a
// loop, which would stay until the app quits.
import type { ProcessMetric, WebContents } from "electron";
import { closePage } from "../windows/native-views.ts";

/** How long a closed page has to end its own renderer. */
const CLOSE_GRACE_MS = 2000;

export type ProcessNeeds = {
  /** The runtime's own processes. */
  listProcesses(): Pick<ProcessMetric, "pid" | "type">[];
  killProcess(pid: number): void;
};

/** For the runtime's calls about a page or a process that may have gone meanwhile. */
function unlessGone<Result>(call: () => Result): Result | undefined {
  try {
    return call();
  } catch {
    return undefined;
  }
}

/** A frame of another site, such as the artifact's own, runs in a process of its own. */
const processesOf = (page: WebContents): number[] =>
  unlessGone(() => page.mainFrame.framesInSubtree.map((frame) => frame.osProcessId)) ?? [];

/** Returns the function that ends a page. */
export function createEnding(needs: ProcessNeeds & { pagesInUse(): WebContents[] }) {
  function killLeftovers(pids: Set<number>) {
    const inUse = new Set(needs.pagesInUse().flatMap(processesOf));
    // An id that the runtime no longer lists may belong to another program by now.
    for (const { pid, type } of unlessGone(needs.listProcesses) ?? []) {
      const isLeftover = type === "Tab" && pid > 0 && pids.has(pid) && !inUse.has(pid);
      if (isLeftover) unlessGone(() => needs.killProcess(pid));
    }
  }

  return (page: WebContents, { isStuck }: { isStuck: boolean }) => {
    const pids = new Set(processesOf(page));
    const crash = () => unlessGone(() => page.isDestroyed() || page.forcefullyCrashRenderer());
    if (isStuck) crash();
    closePage(page);
    if (isStuck) return killLeftovers(pids);
    setTimeout(() => {
      crash();
      killLeftovers(pids);
    }, CLOSE_GRACE_MS).unref();
  };
}
