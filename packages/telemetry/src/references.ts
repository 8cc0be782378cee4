// The trace id is a request's reference: a member can quote it, and its trace can be found.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { isTraceId } from "./trace-context.ts";

const REQUEST_ID = "x-request-id";

/** The members of a response that this package uses. The server's own responses have few more. */
export type ResponseLike = Pick<Response, "status" | "headers" | "body" | "clone"> & {
  statusText?: string;
};

/** The reference a response names. */
export function referenceOf(headers: Pick<Headers, "get">, body: unknown): string | undefined {
  const named = isRecord(body) ? body["reference"] : undefined;
  return [named, headers.get(REQUEST_ID)].find(isTraceId);
}

/** The id that a service behind this one gave the request. */
export function upstreamRequestId({ headers }: ResponseLike): string | undefined {
  const id = headers.get(REQUEST_ID);
  return id && /^[\w.:-]{1,128}$/.test(id) ? id : undefined;
}

type ErrorBody = Record<string, unknown>;

/** The error bodies of the local server and of the model API. */
export function isServerError({ error, code, message }: ErrorBody): boolean {
  if (isRecord(error) && "message" in error) return true;
  return typeof code === "string" && typeof message === "string";
}

export const isTesselApiError = ({ error }: ErrorBody): boolean => typeof error === "string";

/** The response with its reference: always as "x-request-id", and in an error's JSON body. */
export async function withReference<Answer extends ResponseLike>(
  answer: Answer,
  reference: string,
  isOwnError: (body: ErrorBody) => boolean,
): Promise<Answer | Response> {
  const named =
    answer.status < 400 ? answer : await withReferenceInBody(answer, reference, isOwnError);
  try {
    named.headers.set(REQUEST_ID, reference);
    return named;
  } catch {
    // The headers of a response that came straight from `fetch` can't be changed.
    return rebuilt(named, named.body, (headers) => headers.set(REQUEST_ID, reference));
  }
}

async function withReferenceInBody<Answer extends ResponseLike>(
  answer: Answer,
  reference: string,
  isOwnError: (body: ErrorBody) => boolean,
): Promise<Answer | Response> {
  if (!answer.headers.get("content-type")?.includes("application/json")) return answer;
  const body = await readCopy(answer);
  if (!isRecord(body) || "jsonrpc" in body || "reference" in body || !isOwnError(body)) {
    return answer;
  }
  const text = JSON.stringify({ ...body, reference });
  return rebuilt(answer, text, (headers) => headers.delete("content-length"));
}

async function readCopy(answer: ResponseLike): Promise<unknown> {
  try {
    return await answer.clone().json();
  } catch {
    return undefined;
  }
}

function rebuilt(
  answer: ResponseLike,
  body: Response["body"] | string,
  change: (headers: Headers) => void,
) {
  const headers = new Headers(answer.headers);
  change(headers);
  return new Response(body, { status: answer.status, statusText: answer.statusText, headers });
}
