type Needs = {
  /** Stops the local server and its engine. */
  disposeRuntime(): Promise<unknown>;
  /** What else must end with the app. It all runs beside the runtime's stop. */
  others: (() => Promise<unknown>)[];
};

/** The app's shutdown, which a quit runs, and the updater before an install. */
export function createShutdown({ disposeRuntime, others }: Needs) {
  let disposing: Promise<void> | undefined;
  let disposed = false;

  async function dispose() {
    try {
      await disposeRuntime();
    } catch (error) {
      console.warn("[quit] could not stop the runtime:", error);
    }
    disposed = true;
  }

  /** A second caller waits for the stop under way, or its quit would leave the engine running. */
  const disposeRuntimeBeforeQuit = () => (disposing ??= dispose());

  return {
    runtimeDisposedForQuit: () => disposed,
    /** Resolves when every step has ended: one that fails doesn't cut the others short. */
    async shutDownForQuit() {
      const steps = [disposeRuntimeBeforeQuit, ...others];
      for (const step of await Promise.allSettled(steps.map(async (run) => run()))) {
        if (step.status === "rejected") console.warn("[quit] a shutdown step failed:", step.reason);
      }
    },
  };
}
