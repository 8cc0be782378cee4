/** A page's words in reading order, with its links and headings, at a tenth of its size. */

const UNSEEN = new Set(["script", "style", "noscript", "template", "svg"]);
const BREAKS = new Set(
  "address article aside blockquote br dd div dl dt fieldset figure footer form header hr li main nav ol p pre section table title tr ul".split(
    " ",
  ),
);
const ENTITIES: Record<string, string> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
  ndash: "–",
  mdash: "—",
  hellip: "…",
  copy: "©",
};

/** Reads a page once from start to end: a page made to be slow must not hold up the engine. */
export function htmlToText(html: string): string {
  const written: string[] = [];
  const lowered = html.toLowerCase();
  let link: string | undefined;
  let at = 0;
  while (at < html.length) {
    const start = html.indexOf("<", at);
    written.push(html.slice(at, start < 0 ? undefined : start).replace(/\s+/g, " "));
    if (start < 0) break;
    const isComment = html.startsWith("<!--", start);
    const end = html.indexOf(isComment ? "-->" : ">", start);
    // A tag or comment that is never closed ends the reading, and what follows it is dropped.
    if (end < 0) break;
    at = end + (isComment ? 3 : 1);
    if (isComment) continue;
    const tag = html.slice(start + 1, end);
    // `<!doctype html>` has no name by this expression, so it passes through the branches below
    // and writes nothing.
    const [, close, name = ""] = /^(\/?)([a-z][a-z\d]*)/i.exec(tag.toLowerCase()) ?? [];
    if (UNSEEN.has(name) && !close && !tag.endsWith("/")) {
      const over = lowered.indexOf(`</${name}`, at);
      if (over < 0) break;
      // Goes on at the closing tag itself, which the next round reads like any other; since close
      // is set then, it skips nothing more.
      at = over;
    } else if (name === "a") {
      // The target is written only after the link's words: `<a href="/x">Go</a>` becomes
      // `[Go](/x)`. A link still open when the next one begins is closed first, and an href that
      // begins with # makes none.
      if (link) written.push(`](${link})`);
      link = close ? undefined : /\shref\s*=\s*["']?([^"'#\s][^"'\s]*)/i.exec(tag)?.[1];
      if (link) written.push("[");
    } else if (/^h[1-6]$/.test(name)) {
      written.push(close ? "\n" : `\n\n${"#".repeat(Number(name[1]))} `);
    } else if (name === "td" || name === "th") {
      if (close) written.push(" | ");
    } else if (BREAKS.has(name)) {
      written.push(name === "li" && !close ? "\n- " : "\n");
    }
  }
  // Decoded only after the tags are gone, so that `&lt;b&gt;` stays as the text `<b>`. Of several
  // empty lines in a row, the filter keeps the first.
  return decode(written.join(""))
    .split("\n")
    .map((line) => line.trim())
    .filter((line, index, lines) => line || lines[index - 1])
    .join("\n")
    .trim();
}

const decode = (text: string) =>
  text.replace(/&(#x?[\da-f]{1,8}|\w{1,10});/gi, (written, name: string) => {
    if (!name.startsWith("#")) return ENTITIES[name.toLowerCase()] ?? written;
    // `&#x41;` is read as the number 0x41 and `&#65;` as 65, both of them A.
    const code = Number(name[1]?.toLowerCase() === "x" ? `0${name.slice(1)}` : name.slice(1));
    // String.fromCodePoint throws above 0x10ffff. Digits that make no number, as in `&#4f;`, give
    // NaN, which fails the comparison and stays as written.
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : written;
  });
