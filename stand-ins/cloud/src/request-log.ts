/** What came in lately, for the page at "/". It never holds a header or a secret. */
const KEPT_REQUESTS = 100;
/**
 * Compared with a string's length, so it counts UTF-16 units rather than bytes.
 */
const LONGEST_BODY = 1024 * 1024;

type LoggedRequest = {
  id: number;
  at: string;
  method: string;
  path: string;
  body: string;
  /** Missing while the response is under way. */
  status?: number;
  durationMs?: number;
};

export type RequestLog = ReturnType<typeof createRequestLog>;

export function createRequestLog() {
  const requests: LoggedRequest[] = [];
  let last = 0;
  return {
    requests,
    // Lists the entry before the body is read, so a request shows up at once, with an empty body
    // until its text has arrived. The caller reports the rest through the two returned functions.
    async add(request: Request, showsContent: boolean) {
      const started = performance.now();
      const { pathname, search } = new URL(request.url);
      const entry: LoggedRequest = {
        id: (last += 1),
        at: new Date().toISOString(),
        method: request.method,
        path: showsContent ? pathname + search : pathname,
        body: "",
      };
      requests.push(entry);
      // Each call adds one entry, so dropping the oldest one is enough: the 101st request pushes
      // out the entry with id 1.
      if (requests.length > KEPT_REQUESTS) requests.shift();
      if (showsContent) {
        // A body can be read only once, so the log reads a clone and leaves the request's own for
        // its endpoint.
        const body = await request.clone().text();
        entry.body = body.length > LONGEST_BODY ? "Too long to be kept here." : body;
      }
      return {
        answered(status: number) {
          entry.status = status;
        },
        ended() {
          entry.durationMs = Math.round(performance.now() - started);
        },
      };
    },
  };
}
