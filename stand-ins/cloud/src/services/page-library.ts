/** The console's page library and SDK, which need no session. */
import { readFileSync } from "node:fs";
import { extname, join } from "node:path";
import { SDK_FOLDER } from "@ombrelay/page-library/folders";
import { LIBRARY_VERSION, type LibraryFiles, libraryFiles } from "@ombrelay/page-library/library";
import { errorObject, Refusal, type Service } from "../service.ts";

/**
 * Browsers run a module script only if it comes with a JavaScript type, so the extension has to
 * lead to the right one.
 */
const TYPES: Record<string, string> = {
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".woff2": "font/woff2",
};

/** A sandboxed page has no origin, so its modules and fonts are cross-origin loads. */
export const FOR_SANDBOXED_PAGES = {
  "access-control-allow-origin": "*",
  "x-content-type-options": "nosniff",
  "cache-control": "no-store",
};

export function createPageLibrary(): Service {
  // The library's files are looked up on the first request and kept, while an SDK file is read
  // from disk each time it is asked for.
  let files: LibraryFiles | undefined;
  const sdkFile = (name: string) => () => served(name, readFileSync(join(SDK_FOLDER, name)));
  return {
    showsContent: false,
    isOpenToAnyOrigin: true,
    errorBody: errorObject,
    endpoints: {
      [`GET /a/lib/${LIBRARY_VERSION}/:name`]: (_request, { name = "" }) => {
        files ??= libraryFiles();
        // `index.json` is another name for the manifest; every other name is looked up as it
        // stands, so a path outside the library finds nothing.
        const content = files.get(name === "index.json" ? "manifest.json" : name);
        if (!content) throw new Refusal(404, "not_found", "The library has no such file.");
        return served(name, content());
      },
      "GET /a/sdk/v2.js": sdkFile("v2.js"),
      "GET /a/sdk/claude-v1.js": sdkFile("claude-v1.js"),
    },
  };
}

function served(name: string, content: Buffer | string) {
  // An unknown extension is sent as plain text, and the `nosniff` header keeps the browser from
  // guessing another type.
  const type = TYPES[extname(name)] ?? "text/plain; charset=utf-8";
  return new Response(content, { headers: { ...FOR_SANDBOXED_PAGES, "content-type": type } });
}
