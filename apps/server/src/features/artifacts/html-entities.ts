import { DecodingMode, decodeHTML } from "entities/decode";

/**
 * Decodes character references as a browser does. In an attribute's value a name without its
 * semicolon stays as written before "=", a letter or a digit, so that a query keeps "&copy=2".
 */
export const decodeHtmlEntities = (text: string, { attribute = false } = {}): string =>
  decodeHTML(text, attribute ? DecodingMode.Attribute : DecodingMode.Legacy);
