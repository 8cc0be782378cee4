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

/** A queue for each key: jobs of one key run one after another, others at the same time. */
export function createJobQueues() {
  const queues = new Map<string, { queue: JobQueue; jobs: number }>();
  return {
    async run<Result>(key: string, job: () => Result | Promise<Result>): Promise<Result> {
      const entry = queues.get(key) ?? { queue: createJobQueue(), jobs: 0 };
      queues.set(key, entry);
      entry.jobs += 1;
      try {
        return await entry.queue.run(job);
      } finally {
        entry.jobs -= 1;
        if (entry.jobs === 0) queues.delete(key);
      }
    },
  };
}
