// The page runs setup. The main process holds the state the page reports, so that every window shows
// the same, and decides whether setup is owed in this start.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import {
  SETUP_STEPS,
  SETUP_WAITS,
  type SetupChannels,
  type SetupState,
} from "@ombrelay/types/desktop/setup";
import type { Handlers } from "../bridge/handlers.ts";

export type SetupStateStore = ReturnType<typeof createSetupStateStore>;

export function createSetupStateStore({ broadcast }: { broadcast?(state: SetupState): void } = {}) {
  let state: SetupState = { phase: "idle" };
  return {
    get: () => state,
    /** Stores and broadcasts a valid state and drops any other. Returns the state stored now. */
    set(next: unknown): SetupState {
      if (isValidSetupState(next)) {
        state = next;
        broadcast?.(state);
      }
      return state;
    },
  };
}

const isStep = (value: unknown) => SETUP_STEPS.some((step) => step === value);

export function isValidSetupState(value: unknown): value is SetupState {
  if (!isRecord(value)) return false;
  const { phase, step, steps, message } = value;
  switch (phase) {
    case "idle":
    case "complete":
      return true;
    case "running":
      return isStep(step) && Array.isArray(steps) && steps.every(isStep);
    case "waiting":
      return SETUP_WAITS.some((wait) => wait === value.for);
    case "failed":
      return isStep(step) && typeof message === "string" && message !== "";
    default:
      return false;
  }
}

export const setupOwed = (facts: { afterMove: boolean; runtimeConfigPresent: boolean }) =>
  facts.afterMove || !facts.runtimeConfigPresent;

export type RuntimeConfigGate = ReturnType<typeof createRuntimeConfigGate>;

/**
 * Keeps the first boot's finding of whether the engine had its providers. A later boot would read a
 * file that the server has rewritten since.
 */
export function createRuntimeConfigGate() {
  const present = Promise.withResolvers<boolean>();
  let setupRan = false;
  return {
    /** Only the first call counts. */
    settle: (runtimeConfigPresent: boolean): void => present.resolve(runtimeConfigPresent),
    async owed({ afterMove = false } = {}): Promise<boolean> {
      if (setupRan) return false;
      return setupOwed({ afterMove, runtimeConfigPresent: await present.promise });
    },
    markRan(): void {
      setupRan = true;
    },
  };
}

export const createSetupChannels = ({
  runtimeConfigGate,
  move,
}: {
  runtimeConfigGate: RuntimeConfigGate;
  move: { setupPending(): Promise<boolean>; setupRan(): void };
}): Handlers<SetupChannels, unknown> => ({
  "ombrelay:move:setup-pending": async () =>
    runtimeConfigGate.owed({ afterMove: await move.setupPending() }),
  "ombrelay:move:setup-ran"() {
    runtimeConfigGate.markRan();
    move.setupRan();
  },
});
