// Native views are web pages that the shell lays over a box of the window's page.

export type Point = { x: number; y: number };

/** A box in the CSS pixels of the window's page. */
export type Bounds = Point & { width: number; height: number };

/** A picture of a view, for the page to show while the view makes way for a menu or a dialog. */
export type Still = Point & { src: string; pixelWidth: number; pixelHeight: number };
