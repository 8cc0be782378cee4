/*
 * Holds back everything inside it until the agent's engine is up. It follows the app's startup
 * state, which is "starting", "ready" or a failure object, and draws a spinner, the children or an
 * explanation. Retrying goes through the startup client, whose next state redraws the gate.
 */
import type { StartFailureKind } from "@ombrelay/types/desktop/runtime";
import type { ReactNode } from "react";
import { useApp } from "../app/context.ts";
import { useStore } from "../app/store.ts";
import { openLogFolder } from "../clients/log-folder.ts";
import { Button, Spinner } from "../ui/button.tsx";
import { Splash } from "../ui/layout.tsx";

/** A failure of no known kind words itself. */
const SENTENCES: Record<Exclude<StartFailureKind, "unknown">, string> = {
  engine_timeout: "The agent's engine didn't answer in time.",
  engine_exited: "The agent's engine stopped unexpectedly.",
  engine_spawn_failed: "The agent's engine couldn't be started.",
  engine_not_isolated:
    "The agent's engine read settings that aren't this app's, so it was stopped.",
  port_in_use: "Another program is using a port that the app needs.",
  folder: "The project's folder can't be opened. Check that it is there and that you may use it.",
};

/**
 * The children aren't mounted before "ready", so their effects don't run against an engine that
 * isn't there. If the state leaves "ready" they unmount and lose their local state.
 */
export function StartupGate({ children }: { children: ReactNode }) {
  const { startup, bridge } = useApp();
  const state = useStore(startup.state);
  if (state === "ready") return children;
  if (state === "starting") {
    return (
      <Splash>
        <p className="line soft" role="status">
          <Spinner /> Starting…
        </p>
      </Splash>
    );
  }
  // Past both returns the state is a failure. The "unknown" kind has no entry in `SENTENCES`, so
  // its own `error` is shown instead.
  const sentence = state.kind === "unknown" ? state.error : SENTENCES[state.kind];
  return (
    <Splash title="The agent isn't running" description={sentence}>
      <div className="line">
        <Button look="primary" onClick={startup.retry}>
          Try again
        </Button>
        <Button onClick={() => openLogFolder(bridge)}>Open log folder</Button>
      </div>
      <details>
        <summary className="soft small">Details</summary>
        <pre className="code">{state.detail}</pre>
      </details>
    </Splash>
  );
}
