// Makes one self-contained HTML page from a component file, or from an HTML page whose scripts were
// written for a compiler in the browser. Its libraries come from the copies that the server carries.
import { escapeHtml } from "@ombrelay/foundation/values/html";
import type { Compiled, PageSource } from "../page-source.ts";
import { type BundleFailure, createBundler } from "./bundle.ts";
import { exposeHandlerNames } from "./handler-names.ts";
import { type Elements, insertIntoPage, lineInPage, takeScripts } from "./html-scripts.ts";
import { noticesComment } from "./notices.ts";
import { createPackages } from "./packages.ts";
import { createCssBuilder } from "./page-css.ts";

/** Without its error's text, a component that fails while it draws would leave a blank page. */
const COMPONENT_ENTRY = `import "brivane-globals";
import { createRoot } from "react-dom/client";
import { createElement } from "react";
import Page from "brivane-page";
const root = document.getElementById("root");
function onUncaughtError(error) {
  reportError(error);
  root.textContent = "This page could not be drawn. " + error;
}
createRoot(root, { onUncaughtError }).render(createElement(Page));`;

const HTML_ENTRY = `import "brivane-globals";
import "brivane-page";`;

/** Make one for a thread, since the bundler starts only once. Packages are found from `serverFolder`. */
export function createPageCompiler(serverFolder: string) {
  const packages = createPackages(serverFolder);
  const bundler = createBundler(packages);
  const styles = createCssBuilder(packages, bundler);

  /** The elements of a page. Its CSS holds the classes in `styledText` and in the kit modules used. */
  async function build(
    entry: string,
    code: string,
    styledText?: string,
  ): Promise<Elements | BundleFailure> {
    const bundled = await bundler.bundle(entry, code);
    if ("error" in bundled) return bundled;
    const { script, kitSources, packageFolders, usesKit } = bundled;
    const isStyled = styledText !== undefined;
    const folders = [...packageFolders, ...(isStyled ? styles.packageFolders() : [])];
    return {
      style: isStyled
        ? `<style>${await styles.buildPageCss([styledText, ...kitSources])}</style>`
        : "",
      script: `<script>${script}</script>${noticesComment(folders, usesKit)}`,
    };
  }

  async function compileComponent(code: string, title = "Page"): Promise<Compiled> {
    // A file without any export would pass for CommonJS, and become a blank page instead of an error.
    const module = /\bexports\b/.test(code) ? code : `${code}\nexport {};`;
    const built = await build(COMPONENT_ENTRY, module, code);
    if ("error" in built) return { error: built.error };
    const head = `<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>${escapeHtml(title)}</title>${built.style}`;
    const body = `<div id="root"></div>${built.script}`;
    return { html: `<!doctype html><html><head>${head}</head><body>${body}</body></html>` };
  }

  async function compileHtml(html: string): Promise<Compiled> {
    const { marked, rest, usesPlayCdn } = takeScripts(html);
    if (marked.length === 0) return { html };
    const code = marked.map(({ body }) => body).join("\n");
    const module = exposeHandlerNames(code, html) + code;
    const built = await build(HTML_ENTRY, module, usesPlayCdn ? html : undefined);
    if (!("error" in built)) return { html: insertIntoPage(rest, built) };
    const line = built.line && lineInPage(marked, built.line);
    const isElsewhere = line && line !== built.line;
    return {
      error: isElsewhere ? `${built.error} (In the file, that is line ${line}.)` : built.error,
    };
  }

  return {
    /** Throws only when the server's own installation is broken, never for a page that is wrong. */
    compilePage: ({ kind, code, title }: PageSource): Promise<Compiled> =>
      kind === "html" ? compileHtml(code) : compileComponent(code, title),
  };
}
