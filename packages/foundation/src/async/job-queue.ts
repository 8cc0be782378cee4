/** Runs jobs one after another; a job that fails reports to its caller, and the next one runs. */
export function createJobQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return {
    run<Result>(job: () => Result | Promise<Result>): Promise<Result> {
      const done = last.then(job);
      // Drop the result, which would otherwise be passed to the next job.
      last = done.then(
        () => {},
        () => {},
      );
      return done;
    },
  };
}

export type JobQueue = ReturnType<typeof createJobQueue>;
