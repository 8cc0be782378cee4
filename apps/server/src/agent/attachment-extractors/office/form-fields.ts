// What was ticked or chosen in a Word form of the older kind, which keeps it beside the text.
import { firstXmlSpan, xmlBlockSpans, xmlStartTags } from "./xml.ts";

/** Returns the XML with a text element for each such field. */
export function withFormFields(xml: string): string {
  let result = "";
  let end = 0;
  for (const { inner, offset } of xmlBlockSpans(xml, "ffData")) {
    result += `${xml.slice(end, offset)}<t>${shownValue(inner)}</t>`;
    end = offset;
  }
  return result + xml.slice(end);
}

/** Empty for a text field, whose value is part of the text. */
function shownValue(field: string): string {
  const box = firstXmlSpan(field, "checkBox")?.inner;
  if (box !== undefined) {
    const state = firstXmlSpan(box, "checked") ?? firstXmlSpan(box, "default");
    return state && !/^(?:0|false)$/.test(valIn(state) ?? "") ? "[x]" : "[ ]";
  }
  const list = firstXmlSpan(field, "ddList")?.inner ?? "";
  const chosen = firstXmlSpan(list, "result") ?? firstXmlSpan(list, "default");
  const entries = Array.from(xmlStartTags(list, "listEntry"), valIn);
  return entries[Number(chosen ? valIn(chosen) : 0)] ?? "";
}

const valIn = ({ attributes }: { attributes: string }): string | undefined =>
  /val="([^"<]*)"/.exec(attributes)?.[1];
