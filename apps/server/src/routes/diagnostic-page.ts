// Serves the diagnostic page to any browser. The page's own requests need a token.
import { ApiError } from "../core/http/errors.ts";
import { resolveToyUiEnabled } from "./capabilities.ts";
import type { RouteHandlers } from "./table.ts";

type Page = {
  TOY_UI_HTML: string;
  TOY_UI_CSS: string;
  TOY_UI_JS: string;
  TOY_UI_FAVICON_SVG: string;
};

/** The page is read once somebody opens it. */
export function createDiagnosticPageRoutes(readPage: () => Page | Promise<Page>): RouteHandlers {
  const serve = (type: string, text: keyof Page) => async () => {
    if (!resolveToyUiEnabled()) throw new ApiError(404, "ui_disabled", "Toy UI is disabled");
    const headers = { "Content-Type": `${type}; charset=utf-8`, "Cache-Control": "no-store" };
    return new Response((await readPage())[text], { headers });
  };
  const html = serve("text/html", "TOY_UI_HTML");
  return {
    "GET /ui": html,
    "GET /w/:id/ui": html,
    "GET /ui/assets/toy.css": serve("text/css", "TOY_UI_CSS"),
    "GET /ui/assets/toy.js": serve("text/javascript", "TOY_UI_JS"),
    "GET /ui/assets/ombrelay-mark.svg": serve("image/svg+xml", "TOY_UI_FAVICON_SVG"),
  };
}
