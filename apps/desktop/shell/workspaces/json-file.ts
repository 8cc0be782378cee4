// The store's JSON files. Older versions wrote them in place, which could leave the tail of a longer
// text behind the value.
import { readNamed } from "@ombrelay/foundation/files/look-up";
import { writePrivateFile } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { jsonIn, jsonText } from "@ombrelay/foundation/values/json-text";

export type JsonFile =
  | { found: "missing" | "unreadable"; value?: undefined; error: unknown }
  | {
      found: "whole" | "trailing-data" | "damaged";
      value: unknown;
      text: string;
      error?: undefined;
    };

/** Never throws and never writes. A damaged file has no value. */
export async function readJsonFile(path: string): Promise<JsonFile> {
  let text: string;
  try {
    text = (await readNamed(path)).toString();
  } catch (error) {
    return { found: errorCodeOf(error) === "ENOENT" ? "missing" : "unreadable", error };
  }
  try {
    return { found: "whole", value: JSON.parse(text), text };
  } catch {
    const value = parseFirstJsonObject(text);
    return { found: value === undefined ? "damaged" : "trailing-data", value, text };
  }
}

/** Without the parser's message, which quotes the file and so may quote a token. */
export const warnOfTrailingData = (path: string): void =>
  console.warn(`[json] recovered ${path} from trailing invalid data`);

/** The first complete object in the text, if that one parses. */
function parseFirstJsonObject(text: string): unknown {
  let [start, depth, inString] = [0, 0, false];
  for (let at = 0; at < text.length; at += 1) {
    const character = text[at];
    if (character === '"') inString = !inString;
    else if (inString) at += character === "\\" ? 1 : 0;
    else if (character === "{" && depth++ === 0) start = at;
    else if (character === "}" && depth > 0 && --depth === 0) {
      return jsonIn(text.slice(start, at + 1));
    }
  }
  return undefined;
}

export const writePrivateJson = (path: string, value: object): Promise<void> =>
  writePrivateFile(path, jsonText(value));
