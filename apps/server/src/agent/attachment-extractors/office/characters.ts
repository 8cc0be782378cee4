// Characters that an Office file keeps as plain ones with a font or a position that changes what they say.

const RAISED_DIGITS = "⁰¹²³⁴⁵⁶⁷⁸⁹";

/** Ten to the power of six must not become 106, nor an amount take in the number of its footnote. */
export const raisedNumber = (text: string): string =>
  /^[-−+]?\d+$/.test(text)
    ? text
        .replace(/\d/g, (digit) => RAISED_DIGITS[Number(digit)]!)
        .replace(/[-−]/, "⁻")
        .replace("+", "⁺")
    : text;

/** By the code in the font. Forms are ticked with these, and old programs write "≤" so. */
const SYMBOLS: Record<string, Record<string, string>> = {
  Wingdings: { "6C": "●", "6F": "☐", A8: "☐", FB: "✗", FC: "✓", FD: "☒", FE: "☑" },
  "Wingdings 2": {
    "2A": "☐",
    "4F": "✗",
    "50": "✓",
    "51": "☒",
    "52": "☑",
    "53": "☒",
    "54": "☒",
    A3: "☐",
  },
  Symbol: {
    A3: "≤",
    A5: "∞",
    B0: "°",
    B1: "±",
    B3: "≥",
    B4: "×",
    B7: "•",
    B8: "÷",
    B9: "≠",
    BB: "≈",
    AE: "→",
    DE: "⇒",
    E5: "∑",
    D6: "√",
  },
};
/** Of the font Symbol, in the places of the Latin letters. */
const GREEK = {
  A: "ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ",
  a: "αβχδεφγηιϕκλμνοπθρστυϖωξψζ",
};

/** A character by the hexadecimal code that it has in a font of symbols; empty when it isn't known. */
export function symbolOf(font: string, code: string): string {
  const known = SYMBOLS[font]?.[code.toUpperCase()];
  if (known !== undefined || font !== "Symbol") return known ?? "";
  const letter = String.fromCharCode(Number.parseInt(code, 16));
  if (/[A-Z]/.test(letter)) return GREEK.A[letter.charCodeAt(0) - 65]!;
  return /[a-z]/.test(letter) ? GREEK.a[letter.charCodeAt(0) - 97]! : "";
}

/** Text in such a font uses the codes from F020 to F0FF. */
export const withSymbols = (text: string, font: string): string =>
  text.replace(/[\uf020-\uf0ff]/g, (character) => {
    return symbolOf(font, (character.charCodeAt(0) - 0xf000).toString(16)) || character;
  });
