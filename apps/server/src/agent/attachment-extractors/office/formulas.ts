// The formulas of Word and PowerPoint files as running text, as in "x̅=(∑_(i=1)^(n)(x_(i)))/(n)".
import { withSymbols } from "./characters.ts";
import { decodeXmlEntities, upToLastTag } from "./xml.ts";

type Open = {
  name: string;
  text: string;
  /** How many of its parts, such as a matrix's rows, were written. */
  parts: number;
  /** Its brackets, operator or accent, which the file names only where they aren't the usual ones. */
  signs: Map<string, string>;
};

const TAG = /<(\/?)(?:\w+:)?(\w+)([^>]*)>([^<]*)/g;
const VALUE = /\bval="([^"]*)"/;

/** Takes what stands between a formula's tags. */
export function formulaText(xml: string): string {
  const formula = opened("oMath", "");
  const open = [formula];
  const close = () => {
    const element = open.pop()!;
    open.at(-1)!.text += written(element, open.at(-1)!);
  };
  for (const [, slash, name = "", attributes = "", text = ""] of upToLastTag(xml).matchAll(TAG)) {
    if (!slash) {
      const value = VALUE.exec(attributes)?.[1];
      // As in `<m:d><m:dPr><m:begChr m:val="["/>`.
      if (value !== undefined) open.at(-2)?.signs.set(name, decodeXmlEntities(value));
      open.push(opened(name, name === "t" ? withSymbols(decodeXmlEntities(text)) : ""));
    }
    if ((slash || attributes.endsWith("/")) && open.length > 1) close();
  }
  while (open.length > 1) close();
  return formula.text;
}

const opened = (name: string, text: string): Open => ({ name, text, parts: 0, signs: new Map() });

function written({ name, text, signs }: Open, parent: Open): string {
  const inBrackets = (sign: string) => text && `${sign}(${text})`;
  // PowerPoint's "𝑥" has a length of two.
  const asOne = text.length > 2 || /../su.test(text) ? `(${text})` : text;
  switch (name) {
    case "num":
      // A binomial coefficient is a fraction without its line.
      return `(${text})${parent.signs.get("type") === "noBar" ? "; " : "/"}`;
    case "den":
      return `(${text})`;
    case "sub":
      return inBrackets("_");
    case "sup":
      return inBrackets("^");
    case "lim":
      return inBrackets(parent.name === "limUpp" ? "^" : "_");
    case "deg":
      return text && `[${text}]`;
    case "rad":
      return `√${text}`;
    case "nary":
      return (signs.get("chr") ?? "∫") + text;
    case "acc":
      return asOne + (signs.get("chr") ?? "\u0302");
    case "groupChr":
      return asOne + (signs.get("chr") ?? "⏟");
    case "bar":
      return asOne + (signs.get("pos") === "top" ? "\u0305" : "\u0332");
    case "d":
      return (signs.get("begChr") ?? "(") + text + (signs.get("endChr") ?? ")");
    case "fName":
      return `${text} `;
    case "e":
      if (parent.name === "rad" || parent.name === "nary") return inBrackets("");
      return separatorIn(parent) + text;
    case "mr":
      return separatorIn(parent) + text;
    case "br":
      return "\n";
    case "del":
    case "moveFrom":
      return "";
    default:
      return text;
  }
}

function separatorIn(parent: Open): string {
  if (parent.parts++ === 0) return "";
  if (parent.name === "d") return parent.signs.get("sepChr") ?? "|";
  return parent.name === "mr" ? ", " : "; ";
}
