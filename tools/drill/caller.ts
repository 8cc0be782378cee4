// Calls the server as its clients do. The address is looked up for each call, since it changes at
// every start.
import { patient } from "desktop-stand-in";

type Headers = Record<string, string>;

/** An error response. */
export class Refused extends Error {
  readonly status: number;

  constructor(route: string, status: number, text: string) {
    super(`${route} answered ${status}: ${text.slice(0, 200)}`);
    this.status = status;
  }
}

export const answerLimitMs = () => patient(20_000);

/** Asks a route, such as "GET /status", and returns the text. */
export const createTextCaller =
  (url: () => string, headers: Headers) =>
  async (route: string, body?: unknown): Promise<string> => {
    const [method, path = ""] = route.split(" ");
    if (!url()) throw new Error("The server doesn't run.");
    const answer = await fetch(url() + path, {
      method,
      headers: { ...headers, "content-type": "application/json" },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(answerLimitMs()),
    });
    const text = await answer.text();
    if (!answer.ok) throw new Refused(route, answer.status, text);
    return text;
  };

export type Ask = <Answer>(route: string, body?: unknown) => Promise<Answer>;

export function createCaller(url: () => string, headers: Headers): Ask {
  const askForText = createTextCaller(url, headers);
  return async (route, body) => {
    const text = await askForText(route, body);
    return text && JSON.parse(text);
  };
}

/** Reads an event stream until it ends, or the signal ends it. */
export const createFollower =
  (url: () => string, headers: Headers, path: string) =>
  async (signal: AbortSignal, onEvent: () => void): Promise<void> => {
    if (!url()) return;
    const { body } = await fetch(url() + path, { headers, signal });
    for await (const _ of body ?? []) onEvent();
  };
