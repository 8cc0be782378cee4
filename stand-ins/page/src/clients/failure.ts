// One form for whatever went wrong: in the shell, the server, the engine or the cloud.

type Facts = {
  code?: string | undefined;
  status?: number | undefined;
  /** What support finds the failed request by. */
  reference?: string | undefined;
  details?: Record<string, unknown> | undefined;
};

export type Failure = Error & Facts;

export const createFailure = ({ message, ...facts }: Facts & { message: string }): Failure =>
  Object.assign(new Error(message), facts);

const RUNTIME_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;
const CODE_MARKER = /\[code:([^\]]+)\] /;

/** Of a bridge call's rejection only the message arrives, with the code written into it. */
export function toFailure(error: unknown): Failure {
  const known: Partial<Failure> = typeof error === "object" && error ? error : {};
  const text = known.message ?? String(error);
  return createFailure({
    message: text.replace(RUNTIME_PREFIX, "").replace(CODE_MARKER, ""),
    code: CODE_MARKER.exec(text)?.[1] ?? known.code,
    status: known.status,
    reference: known.reference,
    details: known.details,
  });
}

/** Returns the value of a bridge call's tagged result, or throws its error with all its fields. */
export function unwrap<Value>(
  result: { ok: true; value: Value } | { ok: false; error: { message: string } },
): Value {
  if (result.ok) return result.value;
  throw createFailure(result.error);
}
