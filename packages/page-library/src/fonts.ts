/** The font families that the page library carries. */
export const BUNDLE_FONTS = [
  "Inter",
  "IBM Plex Sans",
  "Roboto",
  "Open Sans",
  "Lato",
  "Montserrat",
  "Poppins",
  "DM Sans",
  "Space Grotesk",
  "IBM Plex Serif",
  "Playfair Display",
  "Merriweather",
  "Source Serif 4",
  "IBM Plex Mono",
  "JetBrains Mono",
  "Archivo",
  "Chivo",
  "Familjen Grotesk",
  "Spectral",
  "Newsreader",
] as const;

/**
 * Narrowed by the list's `as const`, so a family missing from the list fails type checking.
 */
export type BundleFont = (typeof BUNDLE_FONTS)[number];

export const fontIdOf = (family: BundleFont) => family.toLowerCase().replaceAll(" ", "-");

export const fontStylesheetOf = (family: BundleFont) => `font-${fontIdOf(family)}.css`;
