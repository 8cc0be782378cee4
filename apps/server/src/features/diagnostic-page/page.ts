/*
 * Loads the page's texts once, on import, and exports each.
 */
import { type PageTexts, readPageTexts } from "./page-files.ts";

/** In a build, the texts as JSON. */
declare const __DIAGNOSTIC_PAGE__: string;

/**
 * typeof doesn't throw for an undefined name, as in a run from sources.
 */
const texts: PageTexts =
  typeof __DIAGNOSTIC_PAGE__ === "undefined" ? readPageTexts() : JSON.parse(__DIAGNOSTIC_PAGE__);

export const TOY_UI_HTML = texts.html;
export const TOY_UI_CSS = texts.css;
export const TOY_UI_JS = texts.js;
export const TOY_UI_FAVICON_SVG = texts.icon;
