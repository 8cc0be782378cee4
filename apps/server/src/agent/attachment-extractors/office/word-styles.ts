// What a Word file's own styles say of text. A comparison of two versions often has a style for what was
// deleted, and strikes it through nowhere else.
import { formatIn, valueIn } from "./running-text.ts";
import { xmlAttributes, xmlBlockSpans, xmlStartTags } from "./xml.ts";

export type WordStyles = ReturnType<typeof readWordStyles>;

/** By their ids. */
export const readWordStyles = (xml: string) =>
  new Map(
    Array.from(xmlBlockSpans(xml, "style"), ({ attributes, inner }) => {
      return [xmlAttributes(attributes).get("w:styleId"), { format: formatIn(inner), xml: inner }];
    }),
  );

export function stylesUsedIn(xml: string, styles: WordStyles) {
  const tags = ["pStyle", "rStyle"].flatMap((name) => [...xmlStartTags(xml, name)]);
  return new Set(tags.flatMap(({ attributes }) => styles.get(valueIn(attributes)) ?? []));
}
