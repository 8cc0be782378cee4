// Where in HTML a value stands that a script joins to fixed text.

/**
 * Between tags, in an attribute's quotes, in an event handler or outside quotes in a tag, or in a
 * script element or a document of its own.
 */
export type Place = "text" | '"' | "'" | "handler" | "script";

/** Of a value in quotes. */
const placeInAttribute = (name: string, quote: string): Place => {
  if (/^srcdoc$/i.test(name)) return "script";
  return /^on/i.test(name) ? "handler" : (quote as Place);
};

const TOKEN = /<\/?[a-z][\w:-]*|["'>=]|[^\s"'<>=/]+/gi;

/** Is given the fixed pieces in turn, and tells the place that it has come to. */
export function createHtmlReader() {
  let element = "";
  let attribute = "";
  let hasValue = false;
  let quote = "";
  let isInScript = false;

  function read(token: string) {
    if (quote) {
      if (token === quote) quote = "";
    } else if (!element) {
      if (/^<\w/.test(token) ? !isInScript : /^<\/script$/i.test(token)) element = token;
    } else if (token === ">") {
      isInScript = /^<script$/i.test(element);
      element = "";
    } else if (token === "=") {
      hasValue = true;
    } else {
      if (!hasValue) attribute = token;
      else if (/["']/.test(token)) quote = token;
      hasValue = false;
    }
  }

  return {
    readText(text: string) {
      for (const [token] of text.matchAll(TOKEN)) read(token);
    },
    /** Goes past a value, and returns its place. */
    readValue(): Place {
      if (quote) return placeInAttribute(attribute, quote);
      hasValue = false;
      if (isInScript) return "script";
      return element ? "handler" : "text";
    },
  };
}
