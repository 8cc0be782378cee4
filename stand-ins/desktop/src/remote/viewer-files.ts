// What the viewer asks for over HTTP: its own files, folders for the picker, and room for dropped files.
import { createWriteStream } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { stripTypeScriptTypes } from "node:module";
import { basename, dirname, join, resolve, sep } from "node:path";
import { pipeline } from "node:stream/promises";
import type { FolderListing } from "./messages.ts";

const PAGE_FOLDER = join(import.meta.dirname, "../viewer-page");
/**
 * The page's scripts are TypeScript on disk but go out as JavaScript, since `serve` strips their
 * types first. Whatever has no extension listed here is sent as JSON.
 */
const TYPES: Record<string, string> = { html: "text/html", css: "text/css", ts: "text/javascript" };
const HEADERS = {
  "cache-control": "no-store",
  // The address holds the token.
  "referrer-policy": "same-origin",
  "content-security-policy": "default-src 'self'; img-src data:; frame-ancestors 'none'",
};

export function createViewerFiles(home: string) {
  /** A browser tells no page where a dropped file lies, so the app gets a copy. */
  async function keepDropped(name: string, request: IncomingMessage) {
    const folder = join(home, ".desktop-stand-in", "dropped");
    await mkdir(folder, { recursive: true });
    // Each drop gets a fresh folder, so two files of the same name don't overwrite each other.
    // `basename` keeps only the last part of the name: "../letter.txt" is stored as "letter.txt".
    const path = join(await mkdtemp(join(folder, "drop-")), basename(name));
    await pipeline(request, createWriteStream(path));
    return path;
  }

  async function answer(path: string, request: IncomingMessage) {
    const asked = new URL(request.url ?? "", "http://viewer").searchParams.get("path") ?? "";
    const route = `${request.method} ${path}`;
    if (route === "POST /dropped") return keepDropped(asked, request);
    // A POST goes on to the listing below, so the viewer gets the new folder's contents in the
    // same answer. `mkdir` isn't recursive here: an existing folder or a missing parent ends in
    // the error answer.
    if (route === "POST /folder") await mkdir(resolve(home, asked));
    if (path === "/folder") return listFolder(resolve(home, asked));
    throw new Error(`The viewer has nothing at ${path}.`);
  }

  return async function serve(path: string, request: IncomingMessage, response: ServerResponse) {
    // A name is one segment of lower-case letters and hyphens, so it can't lead out of the page
    // folder. "/folder" doesn't match, which leaves `name` undefined and passes the request to
    // `answer`.
    const [, name, extension = ""] =
      /^\/([a-z-]+\.(html|css|ts))$/.exec(path === "/" ? "/index.html" : path) ?? [];
    try {
      const text = name
        ? await readFile(join(PAGE_FOLDER, name), "utf8")
        : JSON.stringify(await answer(path, request));
      const type = `${TYPES[extension] ?? "application/json"}; charset=utf-8`;
      // Types are only erased, not compiled, so the page's scripts must keep to syntax that
      // vanishes, without enums or parameter properties.
      const body = extension === "ts" ? stripTypeScriptTypes(text) : text;
      response.writeHead(200, { ...HEADERS, "content-type": type }).end(body);
    } catch (error) {
      response.writeHead(400, { "content-type": "text/plain" }).end((error as Error).message);
    }
  };
}

const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

/** Lists the folder, or the nearest one above a path that is none. */
async function listFolder(asked: string): Promise<FolderListing> {
  let path = asked;
  // The root is its own `dirname`, which ends the climb. With only "/home/a" there,
  // "/home/a/new/x.txt" lists "/home/a" and gives "x.txt" as the name.
  while (!(await isFolder(path)) && dirname(path) !== path) path = dirname(path);
  const found = await readdir(path, { withFileTypes: true });
  const entries = await Promise.all(
    found
      .filter(({ name }) => !name.startsWith("."))
      .map(async (entry) => ({
        name: entry.name,
        isFolder: entry.isSymbolicLink()
          ? await isFolder(join(path, entry.name))
          : entry.isDirectory(),
      })),
  );
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
  return {
    path,
    parent: dirname(path),
    separator: path.endsWith(sep) ? "" : sep,
    name: path === asked ? "" : basename(asked),
    entries,
  };
}
