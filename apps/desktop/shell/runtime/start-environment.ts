// The variables that the local server and its engine inherit from the main process.
import { setTimeout as wait } from "node:timers/promises";
import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { engineEnv, ownFoldersEnv } from "@ombrelay/foundation/layout/own-folders";
import {
  ENGINE_PROXY_PROBE_URL,
  engineProxyEnv,
  hasMembersProxy,
  needsOtherProxy,
} from "@ombrelay/foundation/process/engine-proxy-env";
import { pathWithInstallFolders } from "@ombrelay/foundation/process/install-folders";

/** A proxy script on a network that is gone can be silent for minutes. */
const PROXY_WAIT_MS = 10_000;

type Needs = {
  env: NodeJS.ProcessEnv;
  roots: Roots;
  /** The system proxy's answer for an address, such as "PROXY host:8080". */
  resolveProxy(url: string): Promise<string>;
};

export type StartEnvironment = ReturnType<typeof createStartEnvironment>;

export function createStartEnvironment({ env, roots, resolveProxy }: Needs) {
  /** What the variables that the last start wrote held before it. */
  const replaced = new Map<string, string | undefined>();
  /** The system proxy's answer at the last start, unless the member has set a proxy of their own. */
  let startedWith: string | undefined;

  function write(variables: Record<string, string>): void {
    for (const [name, value] of Object.entries(variables)) {
      if (!replaced.has(name)) replaced.set(name, env[name]);
      env[name] = value;
    }
  }

  /** Without this, a deleted variable or an old proxy would reach every later engine. */
  function takeBack(): void {
    // Last written first: on Windows two spellings of a name are one variable.
    for (const [name, value] of [...replaced].reverse()) {
      if (value === undefined) delete env[name];
      else env[name] = value;
    }
    replaced.clear();
  }

  async function systemProxy(): Promise<string> {
    const limit = wait(PROXY_WAIT_MS, undefined, { ref: false }).then(() => {
      throw new Error(`no answer after ${PROXY_WAIT_MS} ms`);
    });
    return await Promise.race([limit, Promise.try(resolveProxy, ENGINE_PROXY_PROBE_URL)]);
  }

  /** `saved` are the variables that the member saved in the app. */
  async function prepare(saved: Record<string, string>, isHarness: boolean): Promise<void> {
    const proxy = await systemProxy().catch((error) => {
      console.warn("[runtime] the system proxy is unknown; the engine starts without it", error);
      return "";
    });
    takeBack();
    // Never taken back: work of a stopped server that ends late must still find the app's folders.
    Object.assign(env, ownFoldersEnv(roots));
    const isPath = (name: string) =>
      (roots.platform === "win32" ? name.toUpperCase() : name) === "PATH";
    const ownPaths = Object.entries(saved).filter(([name]) => isPath(name));
    const others = Object.entries(saved).filter(([name]) => !isPath(name));
    write({ ...Object.fromEntries(others), ...engineEnv(roots) });
    const path = pathWithInstallFolders({ platform: roots.platform, home: roots.realHome, env });
    if (path) write({ [path.key]: path.value });
    // Before the system's folders and not in their place: without them the agent finds no `ls`.
    for (const [name, value] of ownPaths) {
      const { delimiter } = pathRulesOf(roots.platform);
      write({ [name]: [value, env[name]].filter(Boolean).join(delimiter) });
    }
    startedWith = hasMembersProxy(env) ? undefined : proxy;
    write(engineProxyEnv(env, proxy));
    if (isHarness) write({ OMBRELAY_HARNESS_RUN: "1" });
  }

  return {
    prepare,
    takeBack,
    /** Whether the computer has moved to a network on which the started engine reaches nothing. */
    async hasLostProxy(): Promise<boolean> {
      if (startedWith === undefined) return false;
      const proxy = await systemProxy().catch(() => undefined);
      return proxy !== undefined && needsOtherProxy(startedWith, proxy);
    },
  };
}
