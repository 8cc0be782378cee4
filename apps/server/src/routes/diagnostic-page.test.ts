/*
 * Calls the handlers directly, without a server, on a small page made up here. Each route has to
 * answer with its own type and text, and to refuse once the switch in the environment is off.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { RouteContext } from "../core/http/routing.ts";
import { createDiagnosticPageRoutes } from "./diagnostic-page.ts";

const page = {
  TOY_UI_HTML: "<p>page</p>",
  TOY_UI_CSS: "p {}",
  TOY_UI_JS: "page()",
  TOY_UI_FAVICON_SVG: "<svg/>",
};
const routes = createDiagnosticPageRoutes(() => page);

for (const [name, type, text] of [
  ["GET /ui", "text/html", page.TOY_UI_HTML],
  ["GET /w/:id/ui", "text/html", page.TOY_UI_HTML],
  ["GET /ui/assets/toy.css", "text/css", page.TOY_UI_CSS],
  ["GET /ui/assets/toy.js", "text/javascript", page.TOY_UI_JS],
  ["GET /ui/assets/ombrelay-mark.svg", "image/svg+xml", page.TOY_UI_FAVICON_SVG],
] as const) {
  test(`${name} answers ${type}, and nothing once the page is switched off`, async (t) => {
    const ask = async () => routes[name]?.({} as RouteContext);
    const answer = await ask();
    assert.equal(answer?.headers.get("content-type"), `${type}; charset=utf-8`);
    assert.equal(answer?.headers.get("cache-control"), "no-store");
    assert.equal(await answer?.text(), text);

    // Registered before the variable is set, so a failed assertion can't leave the page off for
    // the next route's test.
    t.after(() => delete process.env["OMBRELAY_TOY_UI"]);
    process.env["OMBRELAY_TOY_UI"] = "off";
    // The same handler now refuses, which shows that the switch is read on each request.
    await assert.rejects(ask(), { status: 404, code: "ui_disabled" });
  });
}
