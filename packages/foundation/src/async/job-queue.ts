/** Runs jobs one after another; a job that fails reports to its caller, and the next one runs. */
export function createJobQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return {
    run<Result>(job: () => Result | Promise<Result>): Promise<Result> {
      const done = last.then(job);
      // Forgets the result, which the next job would be called with.
      last = done.then(
        () => {},
        () => {},
      );
      return done;
    },
  };
}

export type JobQueue = ReturnType<typeof createJobQueue>;
