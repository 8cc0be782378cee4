/** What a member's words ask for, as calls of the tools that an agent engine offers. */
export type Step = {
  /** Such as "write poem.txt". */
  now: string;
  /** Such as "wrote poem.txt". */
  done: string;
  tool: string;
  args: Record<string, unknown>;
  /** Whether the tool's result is what the member wants to see. */
  brings: boolean;
};

/**
 * The named groups of a rule's pattern; an optional group that took no part in the match is
 * undefined.
 */
type Found = Record<string, string | undefined>;
type Rule = {
  /** How to ask for it. */
  example: string;
  /**
   * Each pattern is anchored at both ends, so a rule takes a whole part of the request or leaves
   * it to the next rule.
   */
  words: RegExp;
  /**
   * Both forms are put before the object: "write" and "wrote" with "a.txt" give "write a.txt" and
   * "wrote a.txt".
   */
  verb: [now: string, done: string];
  /** The object of the verb. */
  object(found: Found): string;
  /** The calls that do it, the best first: the first whose tool is offered is taken. */
  calls(found: Found): [tool: string, args: Record<string, unknown> | undefined][];
  /**
   * Passed on to the step. When it is false, the reply leaves the result out, and looser words of
   * trouble in that result, such as "denied", already count as a refusal.
   */
  brings: boolean;
};

const HAIKU = "Morning on the desk,\na cursor waits for the words,\nthen the page is full.";

const writing: Omit<Rule, "example" | "words"> = {
  verb: ["write", "wrote"],
  // The member reads the short name, while the call below keeps the full path.
  object: ({ file }) => spoken(file),
  calls: ({ file, text }) => [["write", { filePath: bare(file), content: `${textFor(text)}\n` }]],
  brings: false,
};
const editing: Omit<Rule, "example" | "words"> = {
  verb: ["change", "changed"],
  object: ({ file }) => bare(file),
  calls: ({ file, old, text }) => [
    ["edit", { filePath: bare(file), oldString: bare(old), newString: bare(text) }],
  ],
  brings: false,
};

/** The first rule whose words fit is taken. */
const RULES: Rule[] = [
  {
    example: "list the files",
    words: /^(?:list|show)\b.*?\b(?:files|folders?|contents)(?: (?:in|of|under) (?<place>.+))?$/i,
    verb: ["list", "listed"],
    // Without a place, or with one such as "this folder", the sentence names no folder and the
    // call gets no path.
    object: ({ place }) => (folderOf(place) ? `the files in ${folderOf(place)}` : "the files"),
    calls: ({ place }) => [
      ["list", pathOf(place)],
      ["glob", { pattern: "*", ...pathOf(place) }],
    ],
    brings: true,
  },
  {
    example: "write a haiku to poem.txt",
    words: /^(?:write|save|put) (?<text>.+) (?:to|into|in|as) (?<file>"[^"]+"|`[^`]+`|\S+)$/is,
    ...writing,
  },
  {
    example: "create notes.md with some words",
    words:
      /^(?:create|make)(?: an?| the)?(?: new)?(?: file)? (?<file>\S*\.\w+) with (?<text>.+)$/is,
    ...writing,
  },
  {
    example: "replace tea with coffee in notes.md",
    words: /^(?:replace|change) (?<old>.+?) (?:with|to|by) (?<text>.+) in (?<file>.+)$/is,
    ...editing,
  },
  {
    example: "edit notes.md: replace tea with coffee",
    words:
      /^(?:edit|in) (?<file>.+?)[:,]? (?:replace|change) (?<old>.+?) (?:with|to|by) (?<text>.+)$/is,
    ...editing,
  },
  {
    example: "find *.md",
    words: /^find(?: the| all)?(?: files?)?(?: named| called| like)? (?<name>\S*[*.]\S*)$/i,
    verb: ["find", "found"],
    object: ({ name }) => bare(name),
    calls: ({ name }) => [["glob", { pattern: `**/${bare(name)}` }]],
    brings: true,
  },
  {
    example: "ask the organisation for tickets",
    words: /^ask the organi[sz]ation (?:for|about) (?<query>.+)$/is,
    verb: ["ask for", "asked for"],
    object: ({ query }) => `"${bare(query)}"`,
    calls: ({ query }) => [["brivane-cloud_search_capabilities", { query: bare(query) }]],
    brings: true,
  },
  {
    example: 'use tickets.create with {"title": "No coffee"}',
    words: /^(?:call|use) (?<name>[\w-]+[.:][\w.:-]+)(?: with (?<json>\{.*\}))?$/is,
    verb: ["use", "used"],
    object: ({ name }) => bare(name),
    calls({ name, json }) {
      // No JSON at all means an empty body. JSON that doesn't parse leaves the arguments
      // undefined, which `stepsIn` reports in words instead of making a call.
      const body = parse(json ?? "{}");
      return [["execute_capability", body && { name, body }]];
    },
    brings: true,
  },
  {
    example: "search for tea",
    words:
      /^(?:search|look|grep)(?: for)? (?<text>.+?)(?: in (?<place>(?:the |this |all )*\S+(?: folder)?))?$/is,
    verb: ["search for", "searched for"],
    object: ({ text }) => `"${bare(text)}"`,
    // The tool takes a regular expression but the member means plain text, so special characters
    // are escaped: "a+b" becomes `a\+b`.
    calls: ({ text, place }) => [
      ["grep", { pattern: bare(text).replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), ...pathOf(place) }],
    ],
    brings: true,
  },
  {
    example: "run `date`",
    words: /^(?:run|execute)(?: the command)? (?<command>.+)$/is,
    verb: ["run", "ran"],
    object: ({ command }) => `\`${bare(command)}\``,
    calls: ({ command }) => [["bash", { command: bare(command) }]],
    brings: true,
  },
  {
    example: "report a bug: the preview stays empty",
    words: /^(?:report|request) an? (?<kind>bug|feature):? (?<summary>.+)$/is,
    verb: ["offer", "offered"],
    object: () => "to write a report",
    // The pattern ignores case, so "Bug" has to be lowered to "bug" here.
    calls: ({ kind, summary }) => [["offer_report", { kind: kind?.toLowerCase(), summary }]],
    brings: true,
  },
  {
    example: "browse https://example.com",
    words: /^browse (?<address>\S+)$/i,
    verb: ["open", "opened"],
    object: ({ address }) => bare(address),
    calls: ({ address }) => [["web_open", { url: bare(address) }]],
    brings: true,
  },
  {
    example: "open a goal: write tea to a.txt; read a.txt",
    words: /^(?:open|set) a goal:? (?<objective>.+)$/is,
    verb: ["open", "opened"],
    object: () => "a goal",
    // The semicolons stay in the objective: `partsOf` doesn't cut at them, and `goalWordsIn` later
    // splits there to get one order for each round.
    calls: ({ objective }) => [["goal", { action: "open", objective }]],
    brings: false,
  },
  {
    example: "finish the goal",
    words: /^(?<verb>finish|resume) the goal$/i,
    verb: ["update", "updated"],
    object: () => "the goal",
    // "Finish" gives "done" and "resume" gives "resume"; the test ignores case because the pattern
    // does.
    calls: ({ verb = "" }) => [["goal", { action: /^f/i.test(verb) ? "done" : "resume" }]],
    brings: true,
  },
  {
    // Asked by itself, "make a skill" gets here once its draft is written; see skill-drafts.ts.
    example: "make a skill tidy-up",
    words: /^(?:show the|make a) skill (?<name>[\w-]+)(?: again)?$/i,
    verb: ["show", "showed"],
    object: ({ name }) => `the skill ${name}`,
    calls: ({ name }) => [["create_skill", { path: name }]],
    brings: true,
  },
  {
    example: "what did people answer on LINK",
    words: /^(?:what|read|summari[sz]e)\b.*?(?<link>https?:\/\/\S+\/a\/[\w-]+)\S*$/i,
    verb: ["read", "read"],
    // This rule must stand before the fetching one, which also takes "read" with such a link and
    // would never try read_artifact.
    object: ({ link }) => `the artifact ${link}`,
    calls: ({ link }) => [
      ["read_artifact", { link }],
      ["webfetch", { url: link }],
    ],
    brings: true,
  },
  {
    example: "print report.html as a PDF",
    words: /^print (?<file>\S+\.html?)(?: (?:as|to) (?:(?<out>\S+\.pdf)|(?:an? )?pdf))?$/i,
    verb: ["print", "printed"],
    // The reading rule further down accepts "print" too, so this one has to come first or "print
    // report.html" would only read the file.
    object: ({ file }) => bare(file),
    // If no PDF is named, `out` is undefined and drops out when the arguments are turned into
    // JSON.
    calls: ({ file, out }) => [["pdf", { html: bare(file), out }]],
    brings: true,
  },
  {
    example: "fetch https://example.com",
    words: /^(?:fetch|open|get|read) (?<address>https?:\/\/\S+)$/i,
    verb: ["fetch", "fetched"],
    // It stands before the reading rule, which would take "read" with a web address for a file
    // path.
    object: ({ address }) => bare(address),
    calls: ({ address }) => [["webfetch", { url: address }]],
    brings: true,
  },
  {
    example: "read notes.md",
    words: /^(?:read|open|show|print)(?: me)?(?: the)?(?: file)? (?<file>"[^"]+"|`[^`]+`|\S+)$/i,
    verb: ["read", "read"],
    object: ({ file }) => spoken(file),
    calls: ({ file }) => [["read", { filePath: bare(file) }]],
    brings: true,
  },
  {
    example: "present poem.txt",
    words: /^present (?<file>"[^"]+"|`[^`]+`|\S+)(?: as (?<title>.+))?$/i,
    verb: ["present", "presented"],
    object: ({ file }) => bare(file),
    calls: ({ file, title }) => [["present", { path: bare(file), title: title && bare(title) }]],
    brings: false,
  },
  {
    example: "publish index.html",
    words: /^publish (?<file>.+)$/i,
    verb: ["publish", "published"],
    object: ({ file }) => bare(file),
    calls: ({ file }) => [["publish", { path: bare(file) }]],
    brings: true,
  },
  {
    example: "withdraw index.html",
    words: /^withdraw (?<file>.+)$/i,
    verb: ["withdraw", "withdrew"],
    object: ({ file }) => bare(file),
    calls: ({ file }) => [["withdraw", { path: bare(file) }]],
    brings: false,
  },
  {
    example: 'call NAME with {"key": "value"}',
    words: /^(?:call|use)(?: the)?(?: tool)? (?<tool>[\w-]+)(?: with (?<json>\{.*\}))?$/is,
    verb: ["call", "called"],
    object: ({ tool }) => bare(tool),
    // Whatever name the member gives is tried, and `stepsIn` checks it against the offered tools.
    // The example's own NAME is hardly ever one of them, so `examplesFor` normally leaves this
    // rule out.
    calls: ({ tool, json }) => [[bare(tool), parse(json ?? "{}")]],
    brings: true,
  },
];

/** One step for each thing asked; what isn't understood or has no tool is told in words instead. */
export function stepsIn(asked: string, offered: string[]): (Step | string)[] {
  // The result has one entry for each part, in the order asked. The first rule that fits settles a
  // part: if none of its tools is offered, later rules aren't tried and the part becomes a
  // sentence.
  return partsOf(asked).map((part) => {
    for (const { words, verb, object, calls, brings } of RULES) {
      const match = words.exec(part);
      if (!match) continue;
      const found = match.groups ?? {};
      const possible = calls(found);
      const [now, done] = verb.map((word) => `${word} ${object(found)}`) as [string, string];
      // For "list the files", `list` is taken if it is offered, else `glob`; with neither, both
      // stay undefined.
      const [tool, args] = possible.find(([name]) => offered.includes(name)) ?? [];
      if (tool && args) return { now, done, tool, args, brings };
      const names = possible.map(([name]) => name).join(" or ");
      // The tool is there, so only its arguments can be missing: their JSON didn't parse.
      if (tool) return `I can't ${now}: its arguments must be one JSON object.`;
      return `I can't ${now}: this chat offers me no tool named ${names}.`;
    }
    return `I don't understand "${part.slice(0, 80)}".`;
  });
}

/** How to ask for what the offered tools can do. */
export const examplesFor = (offered: string[]) =>
  RULES.filter(({ words, example, calls }) =>
    calls(words.exec(example)?.groups ?? {}).some(([tool]) => offered.includes(tool)),
  ).map(({ example }) => example);

/**
 * The braces match only an object without others inside it.
 */
const QUOTED = /"[^"]*"|`[^`]*`|\{[^{}]*\}/;
/**
 * The lookbehind spares the shell's "; then", so "run if true; then ls .; fi" stays one order.
 */
const THEN = /(?<!;)[,.]?\s+(?:and\s+)?then\b[,:]?/;
/**
 * The lookahead leaves the verb to the next part. In "with tea and milk and list the files" only
 * the second "and" cuts.
 */
const AND = /,?\s+and\s+(?=(?:list|read|write|create|run|search|present)\b)/;
/**
 * QUOTED must come first: a quoted stretch is then consumed whole, before a "then" inside it can
 * match. `source` carries no flags, so they are set here for all three.
 */
const QUOTED_OR_JOINT = new RegExp([QUOTED, THEN, AND].map(({ source }) => source).join("|"), "gi");

/**
 * Cuts at "then", and at "and" before another order; but not inside quotes or a JSON object, nor
 * where a shell needs the word.
 */
function partsOf(words: string) {
  // A joint starts with a comma, a dot or white space, so the first character tells it from a
  // quoted stretch, which is put back as it was. Thus `write "first, then second" to a.txt, and
  // then read a.txt.` gives two parts, the second being "read a.txt".
  return words
    .replace(QUOTED_OR_JOINT, (found) => (/^["`{]/.test(found) ? found : "\0"))
    .split("\0")
    .map((part) =>
      part
        .trim()
        .replace(/^(?:(?:please|now|first|finally|(?:can|could|would) you)[\s,]+)+/i, "")
        // The end of a sentence, but not the dot of `ls .`.
        .replace(/(?<=[\w"`)])[.!?]+$/, ""),
    )
    .filter(Boolean);
}

/**
 * Takes off one pair of quotes, and only if both ends have the same kind; undefined becomes an
 * empty text.
 */
const bare = (text = "") => text.trim().replace(/^(["'`])(.*)\1$/s, "$2");

/** A file in the app's own folders goes by its name: its path means nothing to the member. */
const spoken = (file?: string) =>
  bare(file).replace(/^.*[\\/]agent[\\/](?:inbox|scratch)\b.*[\\/]/, "");

/**
 * "a haiku" or "a short poem about tea" gets the fixed verse. In quotes, the same words are
 * written literally, since the test sees the text before its quotes come off.
 */
const textFor = (text = "") => (/^an? (?:\w+ )?(?:haiku|poem)\b/i.test(text) ? HAIKU : bare(text));

/** The folder that "src" or "the src folder" names; none for "this folder" and the like. */
function folderOf(place = "") {
  // "the src folder" loses "the", then " folder", and leaves "src". "this folder" leaves "folder",
  // which the last line turns into an empty name.
  const name = bare(place)
    .replace(/^(?:(?:the|this|all|current|my)\s+)+/i, "")
    .replace(/\s+folder$/i, "");
  return /^(?:here|it|everything|files|folder|project|workspace)$/i.test(name) ? "" : name;
}

/**
 * An empty object adds nothing when spread, so the call then has no `path` at all instead of an
 * empty one.
 */
const pathOf = (place?: string) => (folderOf(place) ? { path: folderOf(place) } : {});

/**
 * The rules' patterns demand braces around the JSON, so whatever parses is an object; undefined
 * stands for a failure.
 */
function parse(json: string): Record<string, unknown> | undefined {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
