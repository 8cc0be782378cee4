// Works out which collections a moved page uses, under which rules, and where its documents go.
import * as z from "zod";
import { brivaneNameFor, patternOf, patternsInCode, USER_DATA_PATTERN } from "./collections.ts";

/** The cloud's rules, the loosest first. */
const RULES = ["everyone", "own", "owner", "private"] as const;
type Rule = (typeof RULES)[number];

export type MoveData = {
  /** The cloud's name for each pattern. */
  collections: Map<string, string>;
  /** By name. "everyone" is the cloud's default, and is left out. */
  rules: Map<string, Rule>;
};

const level = z.string().nullish();
const Declaration = z.object({
  db: z.object({ rules: z.array(z.object({ path: z.string(), read: level, write: level })) }),
});

/** In `segments`, "*" stands for any id. An `own` rule is about each person's own document. */
type DeclaredRule = {
  segments: string[];
  own: boolean;
  read?: string | null;
  write?: string | null;
};

type PageFacts = { declaration: unknown; documentPaths: readonly string[]; code: string };

export function moveDataFor({ declaration, documentPaths, code }: PageFacts): MoveData {
  const declared = declaredRules(declaration);
  const found = [
    ...declared.map(patternOfRule),
    ...documentPaths.map(patternOfDocument),
    ...patternsInCode(code),
  ];
  const data: MoveData = { collections: new Map(), rules: new Map() };
  for (const pattern of [...new Set(found)].filter((one) => one !== undefined).sort()) {
    const name = brivaneNameFor(pattern);
    data.collections.set(pattern, name);
    // Two patterns may share a name, and then the stricter rule stands.
    const rule = ruleFor(pattern, declared);
    if (RULES.indexOf(rule) > RULES.indexOf(data.rules.get(name) ?? "everyone"))
      data.rules.set(name, rule);
  }
  return data;
}

/** The record that a stored document becomes, if any. `ownerId` is the mover's id in the cloud. */
export function recordTargetFor({ collections }: MoveData, documentPath: string, ownerId: string) {
  const pattern = patternOfDocument(documentPath);
  const collection = pattern && collections.get(pattern);
  if (!collection) return undefined;
  const segments = documentPath.split("/");
  if (pattern !== USER_DATA_PATTERN) {
    return { collection, key: segments.filter((_, at) => at % 2 === 1).join("/") };
  }
  // Only the mover's own data is packed. Another person's would end up under the mover's key.
  return segments[2] === "me"
    ? { collection, key: [ownerId, ...segments.slice(3)].join("/") }
    : undefined;
}

function patternOfDocument(path: string): string | undefined {
  const segments = path.split("/");
  return segments.length % 2 === 0 ? patternOf(segments.slice(0, -1)) : undefined;
}

function declaredRules(declaration: unknown): DeclaredRule[] {
  return (Declaration.safeParse(declaration).data?.db.rules ?? []).map(({ path, ...levels }) => {
    const written = path.split("/");
    const own = written.at(-1) === "{self}";
    const segments = (own ? written.slice(0, -1) : written).map((one) =>
      one.replace(/^\{.*\}$/, "*"),
    );
    return { segments, own, ...levels };
  });
}

const patternOfRule = ({ segments, own }: DeclaredRule) =>
  own && segments.join("/") === "data/users" ? USER_DATA_PATTERN : patternOf(segments);

function ruleFor(pattern: string, declared: readonly DeclaredRule[]): Rule {
  const wanted = pattern.split("/");
  // The most specific rule comes last, and wins.
  const covering = declared
    .filter(({ segments, own }) =>
      own ? segments.length === wanted.length : segments.length <= wanted.length,
    )
    .filter(({ segments }) =>
      segments.every((segment, at) => segment === "*" || segment === wanted[at]),
    )
    .sort((a, b) => a.segments.length - b.segments.length || Number(a.own) - Number(b.own));
  const read = covering.findLast((rule) => rule.read)?.read ?? "view";
  const write = covering.findLast((rule) => rule.write)?.write ?? "interact";
  // A level that isn't known is taken for the strictest that it could be.
  if (pattern === USER_DATA_PATTERN || read !== "view") return "private";
  if (covering.some(({ own }) => own)) return "own";
  return write === "view" || write === "interact" ? "everyone" : "owner";
}
