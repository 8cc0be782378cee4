/**
 * How this cloud grows: a service is one file in `services/` that returns a `Service`, and one line
 * in `start-cloud.ts`. An endpoint takes a web `Request` and returns a web `Response`, or throws a
 * `Refusal`; its state lives in memory.
 */
export type Endpoint = (
  request: Request,
  /** The named parts of the path, such as `id` of "/v1/things/:id". */
  params: Record<string, string>,
) => Response | Promise<Response>;

export type Service = {
  /** Keyed by method and path: "GET /v1/things/:id". */
  endpoints: Record<string, Endpoint>;
  /** The body of an error response, in this service's own form. */
  errorBody(refusal: Refusal, reference: string): unknown;
  /** Whether the page at "/" shows queries and bodies: only where they never carry a secret. */
  showsContent: boolean;
  /** For what a sandboxed page loads, whose requests name no origin of this computer. */
  isOpenToAnyOrigin?: boolean;
};

/** An error response, with a code for programs and a sentence for people. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  /** Further fields of the error body. */
  readonly details: Record<string, unknown>;
  readonly headers: Record<string, string>;

  constructor(
    status: number,
    code: string,
    message: string,
    more: { details?: Record<string, unknown>; headers?: Record<string, string> } = {},
  ) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = more.details ?? {};
    this.headers = more.headers ?? {};
  }
}

/** The form that the model API and the account API share. */
export const errorObject = ({ status, code, message, details }: Refusal) => ({
  error: {
    code,
    message,
    type: status === 400 ? "invalid_request_error" : "api_error",
    ...details,
  },
});

/** The fields of a request's JSON body. */
export async function jsonBodyOf(request: Request): Promise<Record<string, unknown>> {
  const body: unknown = await request.json().catch(() => undefined);
  if (typeof body === "object" && body !== null) return body as Record<string, unknown>;
  throw new Refusal(400, "invalid_request", "The body must be a JSON object.");
}

export type JsonObject = Record<string, unknown>;

export const isJsonObject = (value: unknown): value is JsonObject =>
  typeof value === "object" && value !== null && !Array.isArray(value);
