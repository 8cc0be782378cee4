import { availableParallelism, loadavg } from "node:os";

/** Lengthens a time limit that is meant for a quiet machine: on a busy one, everything takes longer. */
export const patient = (ms: number): number =>
  Math.ceil(ms * Math.max(1, loadavg()[0]! / availableParallelism()));
