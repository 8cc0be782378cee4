// Waits for the shell's boot of the server and the engine, and connects the page to them.
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";
import type { StartupFailure } from "@ombrelay/types/desktop/runtime";
import type { Projects } from "../chats/projects.ts";
import { toFailure } from "../clients/failure.ts";
import type { Server } from "../clients/server.ts";
import { createStore } from "./store.ts";

type Needs = { bridge: DesktopBridge; server: Server; projects: Projects };

export function createStartup({ bridge, server, projects }: Needs) {
  const state = createStore<"starting" | "ready" | StartupFailure>("starting");

  async function boot(command: "runtimeBootstrap" | "runtimeBootstrapRetry") {
    state.set("starting");
    try {
      const outcome = await bridge.invokeDesktop(command);
      if (!outcome.ok) return state.set(outcome);
      await server.connect();
      await projects.refresh();
      state.set("ready");
    } catch (error) {
      const { message } = toFailure(error);
      state.set({ ok: false, kind: "unknown", error: message, detail: message });
    }
  }

  return {
    state,
    start() {
      bridge.runtime.onFailed(state.set);
      // Every boot resets the setup state, which is how "Try again" in another window shows here.
      bridge.setup.onStateChanged(({ phase }) => {
        if (phase === "idle" && typeof state.get() === "object") void boot("runtimeBootstrap");
      });
      void boot("runtimeBootstrap");
    },
    retry: () => boot("runtimeBootstrapRetry"),
  };
}
