/** Returns the action's result, or undefined when it throws: telemetry never fails its caller. */
export function quietly<Result>(action: () => Result): Result | undefined {
  try {
    return action();
  } catch {
    return undefined;
  }
}
