// Setup, in which the page provisions the engine's providers. The main process only keeps its state.

export const SETUP_STEPS = ["provisioning", "config", "engine", "tools"] as const;
export const SETUP_WAITS = ["organization", "continue"] as const;

export type SetupStep = (typeof SETUP_STEPS)[number];

export type SetupState =
  | { phase: "idle" | "complete"; runtimeConfigPresent?: boolean }
  | { phase: "running"; step: SetupStep; steps: SetupStep[] }
  | { phase: "waiting"; for: (typeof SETUP_WAITS)[number] }
  | { phase: "failed"; step: SetupStep; message: string };

export type SetupCommands = {
  setupStateGet(): SetupState;
};

export type SetupChannels = {
  /** Whether setup must run in this start; waits for the boot's reading of the configuration. */
  "ombrelay:move:setup-pending"(): boolean;
  "ombrelay:move:setup-ran"(): void;
};

/** One-way, from the page. */
export type SetupMessages = {
  "ombrelay:setup:reportState": SetupState;
};

export type SetupPushes = {
  "ombrelay:setup:state": SetupState;
};
