/**
 * The rules of the records that a page keeps. The page states them in one block:
 *
 *     <script type="application/json" id="brivane-data">
 *       { "notes": "everyone", "signups": { "rule": "own", "one": true }, "days": { "rule": "owner", "seed": [{ "name": "Monday" }] } }
 *     </script>
 *
 *     everyone   all read, add, change and remove (also the rule of a collection that isn't named)
 *     own        all read and add; a record is changed by whoever added it
 *     owner      all read; only the page's owner writes
 *     private    as `own`, but members read only their own records
 *
 * The page's owner may always read and change every record. `one` allows each member one record.
 * `seed` fills a collection the first time that it is published.
 */
import { isJsonObject, type JsonObject, Refusal } from "../service.ts";

export const RULES = ["everyone", "own", "owner", "private"] as const;
export type Rule = (typeof RULES)[number];
export type CollectionRules = { rule: Rule; one: boolean; seed: JsonObject[] };

export const isCollectionName = (name: string) => /^[a-z][a-z0-9_]{0,63}$/.test(name);

const BLOCK = /<script\b[^>]*\bid\s*=\s*["']?brivane-data\b[^>]*>(.*?)<\/script/is;

type Issue = { path: string; message: string };

/** The rules by collection. Refuses a block that isn't valid, and names every problem. */
export function dataRulesOf(html: string): Map<string, CollectionRules> {
  const block = parsed(BLOCK.exec(html)?.[1] ?? "{}");
  if (!isJsonObject(block))
    throw invalid([{ path: "The block", message: "must be a JSON object." }]);
  const stated = Object.entries(block).map(([name, value]) => {
    const {
      rule = "everyone",
      one = false,
      seed = [],
    } = isJsonObject(value) ? value : { rule: value };
    return [name, { rule, one, seed }] as const;
  });
  const issues = stated.flatMap(([name, rules]) => issuesOf(name, rules));
  if (issues.length > 0) throw invalid(issues);
  return new Map(stated as [string, CollectionRules][]);
}

function issuesOf(name: string, { rule, one, seed }: JsonObject): Issue[] {
  const checks: [isValid: boolean, path: string, message: string][] = [
    [isCollectionName(name), name, "must be lower-case letters, digits and _, a letter first."],
    [RULES.includes(rule as Rule), `${name}.rule`, `must be one of ${RULES.join(", ")}.`],
    [typeof one === "boolean", `${name}.one`, "must be true or false."],
    [Array.isArray(seed) && seed.every(isJsonObject), `${name}.seed`, "must be a list of objects."],
  ];
  return checks.flatMap(([isValid, path, message]) => (isValid ? [] : [{ path, message }]));
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const invalid = (issues: Issue[]) =>
  new Refusal(422, "invalid_data_rules", "The data rules are not valid.", { details: { issues } });
