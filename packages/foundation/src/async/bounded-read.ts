// Reads the body of another server's response, never more than a limit and never past a signal.

export class BodyTooLargeError extends Error {
  constructor() {
    super("The server's answer is too long.");
  }
}

/** Throws a BodyTooLargeError, the signal's reason, or the error of a broken connection. */
export async function readBodyWithin(
  { body }: Pick<Response, "body">,
  { maxBytes, signal }: { maxBytes: number; signal?: AbortSignal },
): Promise<Buffer> {
  if (!body) return Buffer.alloc(0);
  const reader = body.getReader();
  // Cancelling ends a pending read too, whether or not the HTTP client watches the signal.
  const cancel = () => void reader.cancel().catch(() => {});
  signal?.addEventListener("abort", cancel);
  try {
    const chunks: Uint8Array[] = [];
    let size = 0;
    for (;;) {
      signal?.throwIfAborted();
      const { done, value } = await reader.read();
      if (done) break;
      size += value.byteLength;
      if (size > maxBytes) throw new BodyTooLargeError();
      chunks.push(value);
    }
    signal?.throwIfAborted();
    return Buffer.concat(chunks, size);
  } catch (error) {
    cancel();
    throw error;
  } finally {
    signal?.removeEventListener("abort", cancel);
  }
}

/** Twice the largest page that can be published, the longest response that a service sends. */
const LONGEST_ANSWER_BYTES = 128 * 1024 * 1024;

/**
 * The same response for callers who read it whole, which fails with a BodyTooLargeError before an
 * endless body fills the memory.
 */
export function withBoundedBody(response: Response, maxBytes = LONGEST_ANSWER_BYTES): Response {
  const { body, status, statusText, headers } = response;
  if (!body) return response;
  let size = 0;
  const bounded = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      size += chunk.byteLength;
      if (size > maxBytes) throw new BodyTooLargeError();
      controller.enqueue(chunk);
    },
  });
  return new Response(body.pipeThrough(bounded), { status, statusText, headers });
}
