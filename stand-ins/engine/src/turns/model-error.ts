/** An error of a model service, and whether a retry can help. */

type Refusal = { status: number; body: string; retryAfter: string | null };

export class ModelError extends Error {
  override name = "APIError";
  readonly status?: number;
  readonly canRetry: boolean;
  readonly retryAfterMs?: number;

  constructor(
    message: string,
    options: ErrorOptions & { canRetry?: boolean; refusal?: Refusal } = {},
  ) {
    super(message, options);
    this.canRetry = options.canRetry ?? false;
    if (!options.refusal) return;
    const { status, retryAfter } = options.refusal;
    this.status = status;
    // With a refusal, the answer itself decides, whatever `canRetry` the options gave.
    this.canRetry = canHelp(options.refusal);
    // Number(null) is 0, which would mean a retry without any pause, so a missing header becomes
    // NaN. A date also gives NaN, fails the comparison below and leaves the usual pause in force;
    // "7" gives 7000.
    const seconds = Number(retryAfter ?? Number.NaN);
    if (seconds >= 0) this.retryAfterMs = seconds * 1000;
  }
}

export function refusalOf(refusal: Refusal) {
  const reason = refusal.body.trim().slice(0, 500);
  const text = `The model service answered ${refusal.status}${reason && `: ${reason}`}`;
  return new ModelError(errorIn(refusal.body).message || text, { refusal });
}

/** Some services put the status of the model behind them into the text of a 400 or a 500. */
function canHelp({ status, body, retryAfter }: Refusal) {
  if (status === 400 && errorIn(body).type === "invalid_request_error" && !retryAfter) return false;
  // The lookarounds demand a whole number: a 400 whose text says "upstream 503" can be retried,
  // while "1500" doesn't count as a 500.
  return /(?<!\d)(429|500|502|503|504|524)(?!\d)/.test(`${status} ${body}`);
}

function errorIn(body: string): { message?: string; type?: string } {
  try {
    const { error } = JSON.parse(body);
    return typeof error === "object" && error ? error : { message: String(error ?? "") };
  } catch {
    return {};
  }
}
