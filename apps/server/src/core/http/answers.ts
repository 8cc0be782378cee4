// Lightweight responses. Constructing the platform's `Response` takes longer than all the rest of a
// request, so one is only created when `body`, `text()` and the like are read.
import { Readable } from "node:stream";
import type { HttpResponse } from "./messages.ts";

type Several = string | string[] | undefined;
type HeaderLines = Iterable<[string, string]> | Record<string, Several>;

/** A lighter implementation of the platform's `Headers`. */
export class HeaderList implements Headers {
  readonly #lines = new Map<string, string | string[]>();

  constructor(init?: HeaderLines) {
    if (!init) return;
    if (Symbol.iterator in init) {
      for (const [name, value] of init) this.append(name, value);
      return;
    }
    for (const name in init) {
      const value = init[name];
      if (typeof value === "string") this.append(name, value);
      else for (const one of value ?? []) this.append(name, one);
    }
  }

  append(name: string, value: string) {
    const key = name.toLowerCase();
    const before = this.#lines.get(key);
    // Set-Cookie is the one header whose values can't be joined into one line.
    if (key === "set-cookie") this.#lines.set(key, [before ?? [], value].flat());
    else this.#lines.set(key, before === undefined ? value : `${before}, ${value}`);
  }

  delete(name: string) {
    this.#lines.delete(name.toLowerCase());
  }

  get(name: string) {
    const value = this.#lines.get(name.toLowerCase()) ?? null;
    return Array.isArray(value) ? value.join(", ") : value;
  }

  getSetCookie() {
    return [this.#lines.get("set-cookie") ?? []].flat();
  }

  has(name: string) {
    return this.#lines.has(name.toLowerCase());
  }

  set(name: string, value: string) {
    this.#lines.set(name.toLowerCase(), value);
  }

  entries(): IteratorObject<[string, string], undefined> {
    if (this.#lines.has("set-cookie")) return this.#withEachCookie();
    return (this.#lines as Map<string, string>).entries();
  }

  *#withEachCookie(): Generator<[string, string], undefined> {
    for (const [name, value] of this.#lines) {
      for (const one of [value].flat()) yield [name, one];
    }
  }

  [Symbol.iterator]() {
    return this.entries();
  }

  keys() {
    return this.entries().map(([name]) => name);
  }

  values() {
    return this.entries().map(([, value]) => value);
  }

  forEach(act: (value: string, name: string, headers: Headers) => void) {
    for (const [name, value] of this) act(value, name, this);
  }
}

type Whole = string | Buffer<ArrayBuffer>;
/** The whole body, or a Node stream that is written as it arrives; null for no body. */
type Content = Whole | Readable | null;

type Parts = { status?: number; headers?: HeaderLines; content?: Content };

class LightResponse implements HttpResponse {
  readonly status: number;
  readonly headers: Headers;
  readonly #content: Content;
  #platform: Response | undefined;

  constructor({ status = 200, headers, content = null }: Parts) {
    this.status = status;
    this.headers = new HeaderList(headers);
    this.#content = content;
    ignoreErrors(content);
  }

  get ok() {
    return this.status >= 200 && this.status < 300;
  }

  get body() {
    return this.platform.body;
  }

  arrayBuffer() {
    return this.platform.arrayBuffer();
  }

  clone() {
    return this.platform.clone();
  }

  json() {
    return this.platform.json();
  }

  text() {
    return this.platform.text();
  }

  get platform() {
    const { status, headers } = this;
    this.#platform ??= new Response(webBodyOf(this.#content), { status, headers });
    return this.#platform;
  }

  get content() {
    return this.#platform ? contentOf(this.#platform) : this.#content;
  }
}

const webBodyOf = (content: Content) =>
  content instanceof Readable ? Readable.toWeb(content) : content;

export const createResponse = (parts: Parts): HttpResponse => new LightResponse(parts);

/** Whether the value is a response, light or the platform's. */
export const isResponse = (value: object): value is HttpResponse =>
  value instanceof LightResponse || value instanceof Response;

/** The body to write. A platform response is streamed without reading ahead. */
export function contentOf(answer: HttpResponse): Content {
  if (answer instanceof LightResponse) return answer.content;
  const stream = answer.body && Readable.fromWeb(answer.body, { highWaterMark: 0 });
  ignoreErrors(stream);
  return stream;
}

/** Errors are handled on "close". Without a listener, "error" would crash the process. */
function ignoreErrors(content: Content) {
  if (content instanceof Readable) content.on("error", () => {});
}
