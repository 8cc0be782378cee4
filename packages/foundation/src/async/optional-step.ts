import { explainFailure } from "../files/explain-failure.ts";

/**
 * Runs a step that a start can do without. Its failure is logged with the step's name, and
 * `otherwise` is returned in its place. A step of a start that isn't run by this one is required.
 */
export async function optionalStep<Result, Otherwise>(
  name: string,
  run: () => Result | Promise<Result>,
  otherwise: Otherwise,
): Promise<Result | Otherwise> {
  try {
    return await run();
  } catch (error) {
    console.warn(`[start] going on without ${name}:`, explainFailure(error));
    return otherwise;
  }
}
