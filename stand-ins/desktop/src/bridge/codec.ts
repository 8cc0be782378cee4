// Carries structured-clone values as JSON. `createCodec` also runs inside pages, as source text,
// so it may use nothing from outside itself.

export type Codec = { encode(value: unknown): string; decode(text: string): unknown };
/**
 * Decoding uses only the `.buffer` of what `to` returns, so that array must span its whole buffer.
 */
type Base64 = { from(bytes: Uint8Array): string; to(text: string): Uint8Array };

export function createCodec(base64: Base64): Codec {
  const TAG = "\u0001";
  const tagged = (kind: string, value?: unknown) => ({ [TAG]: kind, value });
  const mapValues = (record: object, change: (value: unknown) => unknown) =>
    Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));

  function pack(value: unknown): unknown {
    // JSON drops undefined properties and turns undefined array items into null, so undefined
    // needs a tag.
    if (value === undefined) return tagged("undefined");
    if (typeof value === "bigint") return tagged("bigint", String(value));
    // JSON would write NaN and the infinities as null. As text they survive: NaN travels as "NaN",
    // which `Number` reads back.
    if (typeof value === "number" && !Number.isFinite(value))
      return tagged("number", String(value));
    if (typeof value === "function" || typeof value === "symbol" || value instanceof Promise) {
      throw new Error("An object could not be cloned.");
    }
    if (typeof value !== "object" || value === null) return value;
    // `Array.from` also visits holes, which `map` would skip, so a gap arrives as undefined and
    // not as null.
    if (Array.isArray(value)) return Array.from(value, pack);
    if (value instanceof ArrayBuffer) return tagged("buffer", base64.from(new Uint8Array(value)));
    if (ArrayBuffer.isView(value)) {
      // Offset and length keep to the view's own part: 2 bytes seen within a 10-byte buffer send 2
      // bytes.
      const bytes = base64.from(new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
      return tagged("view", [Object.prototype.toString.call(value).slice(8, -1), bytes]);
    }
    // An invalid date has the time NaN, which must be packed too. As null it would decode to the
    // start of 1970.
    if (value instanceof Date) return tagged("date", pack(value.getTime()));
    if (value instanceof Map) return tagged("map", pack([...value]));
    if (value instanceof Set) return tagged("set", pack([...value]));
    if (value instanceof Error) return tagged("error", value.message);
    // An object that itself has the TAG key travels as a list of entries, or `unpack` would take
    // it for a wrapper.
    return TAG in value ? tagged("record", pack(Object.entries(value))) : mapValues(value, pack);
  }

  function unpack(packed: unknown): unknown {
    if (typeof packed !== "object" || packed === null) return packed;
    if (Array.isArray(packed)) return packed.map(unpack);
    if (!(TAG in packed)) return mapValues(packed, unpack);
    // The content is rebuilt first, so a map's keys and values are complete before the `Map` is
    // made.
    const value = unpack((packed as { value?: unknown }).value) as never;
    // The kind "undefined" has no case: the switch falls through and the function returns
    // undefined.
    switch (packed[TAG]) {
      case "bigint":
        return BigInt(value);
      case "number":
        return Number(value);
      case "buffer":
        return base64.to(value).buffer;
      case "view":
        return new (Reflect.get(globalThis, String(value[0])))(base64.to(value[1]).buffer);
      case "date":
        return new Date(value);
      case "map":
        return new Map(value);
      case "set":
        return new Set(value);
      case "error":
        return new Error(value);
      case "record":
        return Object.fromEntries(value);
    }
  }

  return {
    encode: (value) => JSON.stringify(pack(value)),
    decode: (text) => unpack(JSON.parse(text)),
  };
}
