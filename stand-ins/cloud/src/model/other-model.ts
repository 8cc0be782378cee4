import { Refusal } from "../service.ts";

/** A real model in place of the rules: any OpenAI-compatible address, up to where "/chat" begins. */
export type OtherModel = { url: string; model: string; key?: string };

/** Calls the other model and streams its response back. */
export async function askOtherModel(
  { url, model, key }: OtherModel,
  request: Record<string, unknown>,
  signal: AbortSignal,
): Promise<Response> {
  // The level and the reply limit are sized for this cloud's models; others reject such values.
  const { reasoning_effort, max_tokens, ...rest } = request;
  const usage = rest.stream ? { stream_options: { include_usage: true } } : {};
  const { host } = new URL(url);
  const answer = await fetch(`${url.replace(/\/+$/, "")}/chat/completions`, {
    method: "POST",
    headers: { "content-type": "application/json", ...(key && { authorization: `Bearer ${key}` }) },
    body: JSON.stringify({ ...rest, ...usage, model }),
    signal,
  }).catch((cause: Error) => {
    const reason = cause.cause instanceof Error ? cause.cause.message : cause.message;
    throw new Refusal(502, "model_unreachable", `The model at ${host} can't be reached: ${reason}`);
  });
  if (answer.status === 401 || answer.status === 403) {
    // A 401 of ours would say that the member's own token is refused.
    const message = `The model at ${host} refuses the key. Check STAND_IN_MODEL_KEY.`;
    throw new Refusal(400, "model_key_refused", message);
  }
  const headers = new Headers();
  for (const name of ["content-type", "retry-after"]) {
    const value = answer.headers.get(name);
    if (value) headers.set(name, value);
  }
  return new Response(answer.body, { status: answer.status, headers });
}
