/** Runs jobs one after another; a job that fails reports to its caller, and the next one runs. */
export function createJobQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return {
    run<Result>(job: () => Result | Promise<Result>): Promise<Result> {
      const done = last.then(job);
      last = done.catch(() => {});
      return done;
    },
  };
}

export type JobQueue = ReturnType<typeof createJobQueue>;
