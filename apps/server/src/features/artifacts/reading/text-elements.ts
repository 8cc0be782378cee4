// What each element does to the text: its breaks, its marker, its link target.
import { cutAt } from "@ombrelay/foundation/values/cut";
import type { Tag } from "./html-tags.ts";
import { createTables } from "./text-tables.ts";
import { MAX_NESTING, type TextWriter } from "./text-writer.ts";
import { oneLine } from "./visible-text.ts";

const MAX_HREF_CHARS = 300;
/**
 * Targets that tell a reader of the text nothing. The lone `$` matches an empty target, which is
 * also what openLink stores for a link without an href.
 */
const SILENT_TARGET = /^(#|javascript:|data:|vbscript:|$)/i;

const HEADINGS = "h1 h2 h3 h4 h5 h6";
const PARAGRAPHS = `p ${HEADINGS} ul ol dl pre blockquote figure table hr form details fieldset`;
const LINES =
  "div section article aside header footer nav main figcaption summary address li dt dd center legend caption body html tr";

type Rule = { breaks?: 1 | 2; open?(tag: Tag): void; close?(tag: Tag): void };

export function createElements(writer: TextWriter) {
  const tables = createTables(writer);
  const tablePart = ({ name, closing }: Tag) => tables.handlePart(name, closing);
  const rules = byElement([
    [PARAGRAPHS, { breaks: 2 }],
    [LINES, { breaks: 1 }],
    ...blockRules(writer),
    ...listRules(writer),
    ...inlineRules(writer),
    ["table", { open: tables.openTable }],
    ["thead tbody tfoot tr td th", { open: tablePart, close: tablePart }],
  ]);

  return {
    handle(tag: Tag) {
      // A table owes its breaks itself, and only when it has rows.
      if (tag.closing && tag.name === "table") return tables.closeTable();
      const rule = rules.get(tag.name);
      if (!rule) return;
      if (tag.closing) rule.close?.(tag);
      // The order matters. A closing tag finishes its own text before the break is owed, while an
      // opening tag owes the break first, so that what it writes or marks lands on the new line.
      if (rule.breaks) writer.oweBreaks(rule.breaks);
      if (!tag.closing) rule.open?.(tag);
    },
    finish: tables.closeAll,
  };
}

/** Element names, separated by spaces, with what they share. */
type Rules = [names: string, Rule][];

function byElement(list: Rules): Map<string, Rule> {
  const rules = new Map<string, Rule>();
  for (const [names, rule] of list) {
    for (const name of names.split(" ")) {
      // Later rules add to earlier ones and replace only the properties they name. So h2 keeps the
      // two breaks from PARAGRAPHS and gains its marker from the heading rule, and li keeps one
      // break from LINES.
      const { breaks, open, close } = { ...rules.get(name), ...rule };
      rules.set(name, { breaks, open, close });
    }
  }
  return rules;
}

function blockRules(writer: TextWriter): Rules {
  const counting = (depth: "quotations" | "preformatted"): Rule => ({
    open: () => writer[depth]++,
    // Stray closing tags must not take the depth below zero: the writer repeats the quotation mark
    // by this number, and `repeat` throws on a negative one. A negative `preformatted` would also
    // cancel the next opening tag.
    close: () => (writer[depth] = Math.max(writer[depth] - 1, 0)),
  });
  const heading: Rule = {
    open: ({ name }) => (writer.prefix = `${"#".repeat(Number(name[1]))} `),
    // The writer clears the prefix once it is used. A heading without text never uses it, and its
    // marker would otherwise land on the next paragraph.
    close: () => (writer.prefix = ""),
  };
  function drawRule() {
    writer.write("---");
    writer.oweBreaks(2);
  }
  return [
    [HEADINGS, heading],
    ["blockquote", counting("quotations")],
    ["pre", counting("preformatted")],
    ["br", { open: writer.oweOneMoreBreak }],
    ["hr", { open: drawRule }],
  ];
}

function listRules(writer: TextWriter): Rules {
  // A stack with the innermost list last. Each list has its own count, so the numbering of an
  // outer list carries on after a nested one closes.
  const lists: { isOrdered: boolean; count: number }[] = [];
  const open = ({ name }: Tag) => lists.push({ isOrdered: name === "ol", count: 0 });
  function startItem() {
    const list = lists.at(-1);
    // The outermost list has no indent and a third level has four spaces. The lower bound covers
    // an item outside any list, which gets a plain "- ".
    const indent = "  ".repeat(Math.min(Math.max(lists.length - 1, 0), MAX_NESTING));
    writer.prefix = indent + (list?.isOrdered ? `${++list.count}. ` : "- ");
  }
  return [
    ["ul ol", { open, close: () => lists.pop() }],
    ["li", { open: startItem }],
  ];
}

function inlineRules(writer: TextWriter): Rules {
  const links: { href: string; emittedBefore: number }[] = [];
  function openLink({ attributes }: Tag) {
    links.push({ href: attributes?.get("href")?.trim() ?? "", emittedBefore: writer.emitted });
  }
  function closeLink() {
    const link = links.pop();
    // An unchanged `emitted` means that the link wrote no text, so there is nothing for a target
    // to follow. With text, a link to /help reads "Help (/help)". A closing tag without an opening
    // one finds no link and is ignored.
    if (!link || link.emittedBefore === writer.emitted || SILENT_TARGET.test(link.href)) return;
    writer.add(` (${cutAt(link.href, MAX_HREF_CHARS)})`);
  }
  function describeImage({ attributes }: Tag) {
    // The description is put on one line but not shortened. An image without one leaves no trace.
    const alt = oneLine(attributes?.get("alt"), Number.POSITIVE_INFINITY);
    if (alt) writer.add(`[image: ${alt}]`);
  }
  const strike = () => writer.add("~~");
  return [
    ["a", { open: openLink, close: closeLink }],
    // Ten to the power of six must not become 106, nor a price that was struck through count.
    ["sup", { open: () => writer.add("^") }],
    ["s del strike", { open: strike, close: strike }],
    ["img", { open: describeImage }],
  ];
}
