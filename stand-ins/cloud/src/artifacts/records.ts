/** The records that one published page keeps, under the rules of `data-rules.ts`. */
import { randomUUID } from "node:crypto";
import type { Member } from "../members.ts";
import { isJsonObject, type JsonObject, Refusal } from "../service.ts";
import { type CollectionRules, isCollectionName, type Rule } from "./data-rules.ts";

const RECORD_MAX_BYTES = 256 * 1024;
const KEY_MAX_CHARS = 500;

export type PageRecord = {
  /** Unique in its collection: given by the page or by an import, else random. */
  key: string;
  data: JsonObject;
  createdBy: Member;
  createdAt: string;
};

/**
 * `rule` and `one` are replaced when a new version states them, while the `records` map stays the
 * same object.
 */
export type Collection = { rule: Rule; one: boolean; records: Map<string, PageRecord> };

export type Records = ReturnType<typeof createRecords>;

/**
 * Holds a page's collections in a closure, and every method goes by `owner` and the member passed
 * in. Members are compared by identity, so callers must pass the same objects that the records
 * hold as `createdBy`. A map that is handed in is used itself, not copied.
 */
export function createRecords(owner: Member, collections = new Map<string, Collection>()) {
  function collectionNamed(name: string) {
    if (!isCollectionName(name)) {
      throw new Refusal(400, "invalid_collection", `"${name}" is no name for a collection.`);
    }
    // A collection comes into being at its first use, even if that is only a `list`. From then on
    // it counts as existing, so a later version's seed for it is not added.
    const collection = collections.get(name) ?? {
      rule: "everyone",
      one: false,
      records: new Map(),
    };
    collections.set(name, collection);
    return collection;
  }

  function list(member: Member, name: string): PageRecord[] {
    const { rule, records } = collectionNamed(name);
    // In a private collection the page's owner still sees everything, and others see only what
    // they added. A map keeps the order of insertion, which puts the oldest first, and changing a
    // record doesn't move it.
    const seesAll = rule !== "private" || member === owner;
    return [...records.values()].filter(({ createdBy }) => seesAll || createdBy === member);
  }

  // Without an `author` the member counts as the author, which suits adding: only the rule `owner`
  // then refuses a colleague. For a change, the record's author is passed: under `own`, Bo
  // changing Ada's record fails with 403.
  function checkWrite(member: Member, { rule }: Collection, author = member) {
    if (member === owner || rule === "everyone" || (rule !== "owner" && author === member)) return;
    throw new Refusal(403, "not_allowed", "The page's rules don't let you change this.");
  }

  /** The record that the member may change. */
  function writable(member: Member, name: string, key: string) {
    // Searching through `list` means that a colleague's private record gives the same 404 as a
    // missing one, so the reply doesn't tell that it exists.
    const record = list(member, name).find((one) => one.key === key);
    if (!record) throw new Refusal(404, "record_not_found", "There is no such record.");
    checkWrite(member, collectionNamed(name), record.createdBy);
    return record;
  }

  function insert(
    { records }: Collection,
    createdBy: Member,
    data: unknown,
    key: string = randomUUID(),
  ) {
    // Only a key left undefined gets a random one. An empty string is refused, as is a key of 501
    // characters.
    if (!key || key.length > KEY_MAX_CHARS) throw new Refusal(400, "invalid_key", "Bad key.");
    if (records.has(key)) throw new Refusal(409, "exists", "A record has this key already.");
    // `checked` runs before the record is stored, so refused data leaves no trace in the
    // collection.
    const record = { key, data: checked(data), createdBy, createdAt: new Date().toISOString() };
    records.set(key, record);
    return record;
  }

  return {
    /** All there is, to be saved. */
    collections,

    /** The records of a collection that the member may see, oldest first. */
    list,

    add(member: Member, name: string, data: unknown, key?: string): PageRecord {
      const collection = collectionNamed(name);
      checkWrite(member, collection);
      // This applies to the page's owner too, whose seeded and imported records count as theirs.
      // It also works in a private collection, because `list` always includes the member's own
      // records.
      if (collection.one && list(member, name).some(({ createdBy }) => createdBy === member)) {
        throw new Refusal(409, "one_each", "You have a record here already. Change that one.");
      }
      return insert(collection, member, data, key);
    },

    /** Replaces a record's data. */
    change: (member: Member, name: string, key: string, data: unknown): PageRecord =>
      Object.assign(writable(member, name, key), { data: checked(data) }),

    remove(member: Member, name: string, key: string): void {
      // `writable` throws for a record that is missing or not theirs, so the deletion is reached
      // only for one that the member may change.
      collectionNamed(name).records.delete(writable(member, name, key).key);
    },

    /** Adds a record of the owner's whatever the rules say, as an import does. */
    import: (name: string, key: string, data: unknown) =>
      insert(collectionNamed(name), owner, data, key),

    /** Every collection as the member sees it. */
    overview: (member: Member) =>
      [...collections].map(([name, { rule, one }]) => ({
        name,
        rule,
        one,
        records: list(member, name),
      })),

    /** Takes a new version's rules, seeds its new collections, and returns what now applies. */
    applyRules(stated: Map<string, CollectionRules>, { mayKeepData }: { mayKeepData: boolean }) {
      // Found before anything is changed, so this refusal leaves all rules as they were. A private
      // collection that the new block doesn't name falls back to its present rule and passes; one
      // restated as `own` is refused.
      const loosened = [...collections]
        .filter(
          ([name, { rule }]) => rule === "private" && (stated.get(name)?.rule ?? rule) !== rule,
        )
        .map(([name]) => name);
      if (loosened.length > 0) {
        const details = { collections: loosened };
        throw new Refusal(422, "private_cannot_loosen", "Private stays private.", { details });
      }
      return [...stated].map(([name, { rule, one, seed }]) => {
        // This has to be asked before `collectionNamed` below, which would create the collection
        // and so make it look old.
        const seeds = mayKeepData && !collections.has(name) ? seed : [];
        // Assigning onto the existing object keeps its records. Collections that the block doesn't
        // name keep their former rule.
        const collection = Object.assign(collectionNamed(name), { rule, one });
        // `insert` is called directly, so several seeds fit even where `one` is set, and all
        // belong to the owner.
        for (const data of seeds) insert(collection, owner, data);
        return { collection: name, rule, one, seeded: seeds.length };
      });
    },
  };
}

/**
 * The limit is on the UTF-8 bytes of the JSON text, not its characters: exactly 262,144 bytes
 * still pass.
 */
function checked(data: unknown): JsonObject {
  if (!isJsonObject(data)) throw new Refusal(400, "invalid_data", "A record is a JSON object.");
  if (Buffer.byteLength(JSON.stringify(data)) <= RECORD_MAX_BYTES) return data;
  throw new Refusal(413, "too_large", "The record is too large.");
}
