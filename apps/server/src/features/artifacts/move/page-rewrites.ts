// The changes that let a page of the other assistant run in this app's viewer.
import { isUtf8 } from "node:buffer";
import { entryPageOf, isHtmlPath, type MovePage } from "./bundle-page.ts";
import type { MoveData } from "./page-data.ts";

/** For a page that keeps no data: every capability that it asks for is missing, and it still runs. */
const CLAUDE_STAND_IN =
  "<script>window.claude=window.claude||{use:function(){return Promise.resolve(null)}}</script>";

/** The bridge provides the other assistant's "db" and "user", and needs the sanitiser first. */
const CLAUDE_BRIDGE_TAGS =
  '<script src="/a/lib/v2/dompurify.js"></script><script src="/a/sdk/claude-v1.js"></script>';

/** The page's files as they are written into its folder. */
export function rewrittenFiles(page: MovePage): [path: string, bytes: Buffer][] {
  const entry = entryPageOf(page.files);
  return [...page.files].map(([path, bytes]) => {
    if (!isHtmlPath(path)) return [path, bytes];
    // What is written in is ASCII, so in a page of another encoding every other byte stays as it is.
    const encoding = isUtf8(bytes) ? "utf8" : "latin1";
    const html = withBrivaneLibraries(bytes.toString(encoding).replace(/^\uFEFF/, ""));
    return [path, Buffer.from(path === entry ? withRuntime(html, page) : html, encoding)];
  });
}

const withBrivaneLibraries = (html: string): string =>
  html.replace(
    /(<script\b[^<>]*?\ssrc=(["']))\/_runtime\/mermaid[^"'<>]*\.js\2/gi,
    "$1/a/lib/v2/mermaid.js$2",
  );

function withRuntime(html: string, { data, reachesForClaude }: MovePage): string {
  if (data) return atTop(html, CLAUDE_BRIDGE_TAGS + dataBlocks(data));
  return reachesForClaude ? atTop(html, CLAUDE_STAND_IN) : html;
}

/** Puts the tags before any script of the page's own. */
function atTop(html: string, tags: string): string {
  const opening = /<head(?:\s[^<>]*)?>/i.exec(html) ?? /^\s*<!doctype[^>]*>/i.exec(html);
  const at = opening ? opening.index + opening[0].length : 0;
  return html.slice(0, at) + tags + html.slice(at);
}

function dataBlocks({ collections, rules }: MoveData): string {
  const names = { collections: Object.fromEntries(collections) };
  return (
    (collections.size > 0 ? jsonBlock("claude-bridge", names) : "") +
    (rules.size > 0 ? jsonBlock("brivane-data", Object.fromEntries(rules)) : "")
  );
}

/** Every "<" is escaped, so that nothing in the JSON can close the element. */
const jsonBlock = (id: string, value: object) =>
  `<script type="application/json" id="${id}">${JSON.stringify(value).replaceAll("<", "\\u003c")}</script>`;
