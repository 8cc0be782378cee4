// Characters that an Office file keeps as plain ones with a font or a position that changes what they say.

const RAISED: Record<string, string> = {
  ...Object.fromEntries(Array.from("⁰¹²³⁴⁵⁶⁷⁸⁹", (raised, digit) => [digit, raised])),
  "+": "⁺",
  "-": "⁻",
  "−": "⁻",
};

/** Ten to the power of six must not become 106, nor an amount take in the numbers of its footnotes. */
export const raisedNumber = (text: string): string =>
  /\p{L}/u.test(text) ? text : text.replace(/[\d+−-]/g, (sign) => RAISED[sign]!);

/** By the code in the font. Forms are ticked with these, Word makes an arrow of "-->", and so on. */
const SYMBOLS: Record<string, Record<string, string>> = {
  Wingdings: {
    "4A": "☺",
    "6C": "●",
    "6E": "■",
    "6F": "☐",
    A7: "▪",
    A8: "☐",
    D8: "➢",
    DF: "←",
    E0: "→",
    FB: "✗",
    FC: "✓",
    FD: "☒",
    FE: "☑",
  },
  "Wingdings 2": { "4F": "✗", "50": "✓", "51": "☒", "52": "☑", "53": "☒", "54": "☒", A3: "☐" },
  Symbol: {
    "2D": "−",
    A3: "≤",
    A5: "∞",
    AE: "→",
    B0: "°",
    B1: "±",
    B3: "≥",
    B4: "×",
    B7: "•",
    B8: "÷",
    B9: "≠",
    BB: "≈",
    D6: "√",
    DE: "⇒",
    E5: "∑",
    ...greek("A", "ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ"),
    ...greek("a", "αβχδεφγηιϕκλμνοπθρστυϖωξψζ"),
  },
};

/** The font has these letters in the places of the Latin ones. */
function greek(first: string, letters: string): Record<string, string> {
  const codes = Array.from(letters, (letter, at) => {
    return [(first.charCodeAt(0) + at).toString(16).toUpperCase(), letter];
  });
  return Object.fromEntries(codes);
}

/** A character by the hexadecimal code that it has in a font of symbols; empty when it isn't known. */
export const symbolOf = (font: string, code: string): string =>
  SYMBOLS[font]?.[code.toUpperCase()] ?? "";

/** Text in such a font has the codes from F020 to F0FF. Which font it was is mostly not known. */
export const withSymbols = (text: string): string =>
  text.replace(/[\uf020-\uf0ff]/g, (character) => {
    const code = (character.charCodeAt(0) - 0xf000).toString(16);
    return symbolOf("Wingdings", code) || symbolOf("Symbol", code) || character;
  });
