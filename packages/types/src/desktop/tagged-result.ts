// A thrown error crosses the bridge with its message only. Channels whose failures the page acts on
// return this instead, so that the kind or code arrives too.

export type NetworkFailureKind =
  "name-lookup" | "connection" | "certificate" | "proxy" | "server-answer";

/** Every field an error may carry beside its message. Each group of channels fills its own. */
export type ErrorFields = {
  kind: string;
  host: string;
  code: string;
  status: number;
  reference: string;
  network: { host: string; kind: NetworkFailureKind };
};

export type TaggedResult<Value, Field extends keyof ErrorFields = keyof ErrorFields> =
  | { ok: true; value: Value }
  | { ok: false; error: { message: string } & Partial<Pick<ErrorFields, Field>> };
