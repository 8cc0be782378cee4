// Asks the server as one of its clients.

/** An answer that says no. */
export class Refused extends Error {
  readonly status: number;
  readonly code: string;

  constructor(route: string, status: number, text: string) {
    super(`${route} answered ${status}: ${text.slice(0, 300)}`);
    this.status = status;
    this.code = /"code":"(\w+)"/.exec(text)?.[1] ?? "";
  }
}

const ANSWER_LIMIT_MS = 20_000;

export type Ask = ReturnType<typeof createCaller>;

/** The address is asked for at each call, since every start of the server has another one. */
export const createCaller =
  (url: () => string, headers: Record<string, string>, form: "json" | "text" = "json") =>
  /** Asks a route, such as "GET /status". */
  async <Answer>(route: string, body?: unknown): Promise<Answer> => {
    const [method, path = ""] = route.split(" ");
    const answer = await fetch(url() + path, {
      method,
      headers: { ...headers, "content-type": "application/json" },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
    });
    const text = await answer.text();
    if (!answer.ok) throw new Refused(route, answer.status, text);
    return (form === "json" && text ? JSON.parse(text) : text) as Answer;
  };
