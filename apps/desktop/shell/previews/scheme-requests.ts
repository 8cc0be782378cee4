// What the handlers of the app's own URL schemes share.

/** By a pattern, since URL parsers differ on the host of a scheme that they don't know. */
export function splitAddress(scheme: string, url: string) {
  const [, named, host, path = ""] = /^([^:]+):\/\/([^/?#]+)([^?#]*)/.exec(url) ?? [];
  return host && named?.toLowerCase() === scheme ? { host, path } : undefined;
}

export const notFound = () =>
  new Response("Not found", {
    status: 404,
    headers: { "content-type": "text/plain; charset=utf-8" },
  });

/** A file that is never cached and never taken for another type. */
export const fileResponse = (body: Uint8Array | string, type: string, headers: object) =>
  new Response(body, {
    headers: {
      "content-type": type,
      "x-content-type-options": "nosniff",
      "cache-control": "no-store",
      ...headers,
    },
  });
