export type GuardedStep = { name: string; run(): unknown };

/** Runs start-up steps whose failure costs no more than a log line, one after the other. */
export async function runGuardedSteps(steps: GuardedStep[]): Promise<void> {
  for (const { name, run } of steps) {
    try {
      await run();
    } catch (error) {
      console.warn(`[start] ${name} failed`, error);
    }
  }
}
