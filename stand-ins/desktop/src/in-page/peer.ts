// One end of `contextBridge`. A page's worlds share no objects, but an event on `window` reaches
// both at once, with a copy of its detail. Functions and promises cross as numbers.
// This runs inside pages as source text, so it may use nothing from outside itself.

type Message =
  | { kind: "expose"; name: string; api: unknown }
  | { kind: "call"; id: number; args: unknown }
  | { kind: "release"; id: number }
  | { kind: "settle"; id: number; failed: boolean; value: unknown }
  | { kind: "result"; failed: boolean; value: unknown };
type Callable = (...args: unknown[]) => unknown;

/**
 * Each side listens for events named after itself and sends to the name of the other, so both must
 * be given the same secret to meet.
 */
export function createPeer(secret: string, side: "page" | "bridge") {
  // A property with this key tells a packed function, promise or error from an ordinary record.
  const TAG = "\u0001";
  const other = side === "page" ? "bridge" : "page";
  // Functions of this side that the other side may call. An entry keeps its function alive until a
  // "release" arrives.
  const lent = new Map<number, Callable>();
  // Promises handed out here whose originals live on the other side, by the id given there.
  const pending = new Map<number, PromiseWithResolvers<unknown>>();
  // Once the wrapper made by `borrow` is garbage collected, the other side is told to drop the
  // original.
  const unused = new FinalizationRegistry((id: number) => post({ kind: "release", id }));
  const dispatch = window.dispatchEvent.bind(window);
  let lastId = 0;
  let result: Extract<Message, { kind: "result" }> | undefined;

  function post(detail: Message) {
    dispatch(new CustomEvent(secret + other, { detail }));
  }

  // Values that cross in the event's detail as they are, so packing, unpacking and freezing leave
  // them alone.
  const isCopiedByChromium = (value: object) =>
    ArrayBuffer.isView(value) ||
    [ArrayBuffer, Blob, Date, RegExp, Map, Set].some((type) => value instanceof type);
  const mapValues = (record: object, change: (value: unknown) => unknown) =>
    Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));

  // Each crossing gets a new id, even for a function that was lent before, so each wrapper can be
  // released on its own.
  function lend(callable: Callable) {
    lent.set(++lastId, callable);
    return lastId;
  }

  // Returns the id at once; the outcome follows later in a "settle" message. That is posted from a
  // promise callback, after the current synchronous message has been delivered, so the other side
  // already has its entry in `pending`.
  function forward(promise: Promise<unknown>) {
    const id = ++lastId;
    promise
      .then((value) => post({ kind: "settle", id, failed: false, value: pack(value) }))
      .catch((error) => post({ kind: "settle", id, failed: true, value: pack(error) }));
    return id;
  }

  // Goes through arrays and records recursively and replaces what can't be copied. Symbols become
  // `undefined`, errors keep only their message, and other objects keep only their own enumerable
  // properties.
  function pack(value: unknown): unknown {
    if (typeof value === "function") return { [TAG]: "function", id: lend(value as Callable) };
    if (typeof value === "symbol") return undefined;
    if (typeof value !== "object" || value === null || isCopiedByChromium(value)) return value;
    if (value instanceof Error) return { [TAG]: "error", message: value.message };
    if (value instanceof Promise) return { [TAG]: "promise", id: forward(value) };
    return Array.isArray(value) ? value.map(pack) : mapValues(value, pack);
  }

  function borrow(id: number): Callable {
    const callable = (...args: unknown[]) => {
      result = undefined;
      post({ kind: "call", id, args: pack(args) });
      // `dispatchEvent` runs the other side's listener before it returns, so the result is there
      // already. Calls nested inside this one may set `result` too, but the answer to this call is
      // posted last.
      const { failed, value } = result!;
      if (failed) throw unpack(value);
      return unpack(value);
    };
    unused.register(callable, id);
    return callable;
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== "object" || value === null || isCopiedByChromium(value)) return value;
    if (Array.isArray(value)) return value.map(unpack);
    const { [TAG]: kind, id, message } = value as { [TAG]?: string; id: number; message: string };
    if (kind === "function") return borrow(id);
    // Creates the promise and its entry together; `settle` finds the entry by the same id.
    if (kind === "promise") return pending.set(id, Promise.withResolvers()).get(id)!.promise;
    return kind === "error" ? new Error(message) : mapValues(value, unpack);
  }

  // Freezes the children before their parent. Functions are returned as they are, since `typeof`
  // doesn't give "object" for them.
  function freeze(value: unknown): unknown {
    if (typeof value !== "object" || value === null || isCopiedByChromium(value)) return value;
    Object.values(value).forEach(freeze);
    return Object.freeze(value);
  }

  // Answers with a "result" whether the function returns or throws, because `borrow` reads one
  // right after posting. An id that is no longer lent throws inside the `try` and is passed on as
  // a failure too.
  function call(id: number, args: unknown) {
    try {
      const value = pack(lent.get(id)!(...(unpack(args) as unknown[])));
      post({ kind: "result", failed: false, value });
    } catch (error) {
      post({ kind: "result", failed: true, value: pack(error) });
    }
  }

  // An id without an entry is ignored.
  function settle({ id, failed, value }: Extract<Message, { kind: "settle" }>) {
    pending.get(id)?.[failed ? "reject" : "resolve"](unpack(value));
    pending.delete(id);
  }

  window.addEventListener(secret + side, (event) => {
    const message = (event as CustomEvent<Message>).detail;
    if (message.kind === "call") call(message.id, message.args);
    else if (message.kind === "result") result = message;
    else if (message.kind === "settle") settle(message);
    else if (message.kind === "release") lent.delete(message.id);
    else if (side === "page") {
      // Only the page side defines exposed names. The property is neither writable nor
      // configurable by default, so the page can't assign to it or delete it.
      const value = freeze(unpack(message.api));
      Object.defineProperty(window, message.name, { value, enumerable: true });
    }
  });

  return { expose: (name: string, api: unknown) => post({ kind: "expose", name, api: pack(api) }) };
}
