// Keeps the network-level cause of a failed request, which the engine's own report leaves out.
import { sanitizeDiagnosticValue } from "../../../agent/connectors/diagnostic-text.ts";

const MAX_LEVELS = 5;

/** The error and its causes, sanitized. */
export function describeTransportError(thrown: unknown): unknown {
  const levels: object[] = [];
  let level = thrown;
  while (level !== undefined && level !== null && levels.length < MAX_LEVELS) {
    levels.push(level instanceof Error ? factsOf(level) : { message: String(level) });
    level = level instanceof Error ? level.cause : undefined;
  }
  const [first = { message: "unknown transport error" }, ...causes] = levels;
  return sanitizeDiagnosticValue({ ...first, ...(causes.length > 0 && { causes }) });
}

const factsOf = ({ message, name, code, errno, syscall }: NodeJS.ErrnoException) => ({
  message,
  ...(name !== "Error" && { name }),
  ...(typeof code === "string" && { code }),
  ...(typeof errno === "number" && { errno }),
  ...(typeof syscall === "string" && { syscall }),
});
