/** Reads and checks the body of a publish. */
import { isJsonObject, type JsonObject, Refusal } from "../service.ts";

export type ArtifactFile = { contentType: string; bytes: Buffer<ArrayBuffer> };

export type Upload = {
  pathKey: string;
  title: string;
  isFolder: boolean;
  /** The path of the page that opens first; "index.html" for a single page. */
  entry: string;
  files: Map<string, ArtifactFile>;
};

/**
 * The types that may be published, each with the ending its path must have. A type that isn't
 * listed is refused.
 */
const EXTENSIONS_BY_TYPE = new Map(
  Object.entries({
    "text/html": /\.html$/i,
    "text/css": /\.css$/i,
    "text/javascript": /\.js$/i,
    "application/json": /\.json$/i,
    "image/svg+xml": /\.svg$/i,
    "image/png": /\.png$/i,
    "image/jpeg": /\.jpe?g$/i,
    "image/gif": /\.gif$/i,
    "image/webp": /\.webp$/i,
    "font/woff": /\.woff$/i,
    "font/woff2": /\.woff2$/i,
    "text/plain": /\.txt$/i,
    "text/csv": /\.csv$/i,
    "text/markdown": /\.md$/i,
  }),
);

/**
 * Turns both forms of a publish, a folder with `files` or a single page, into the same shape, and
 * throws at the first problem.
 */
export function uploadOf(body: JsonObject): Upload {
  const { pathKey, title, entry = "index.html" } = body;
  // Exactly 64 hexadecimal digits, in lower case only.
  if (typeof pathKey !== "string" || !/^[\da-f]{64}$/.test(pathKey)) throw invalid("pathKey");
  if (typeof title !== "string" || !title || title.length > 200) throw invalid("title");
  const isFolder = Array.isArray(body["files"]);
  // For a single page the body itself serves as the one file, with the entry as its path.
  const listed = isFolder ? (body["files"] as unknown[]) : [{ ...body, path: entry }];
  const files = new Map(listed.map(fileOf));
  // The map folds equal paths into one, so two files named "a.css" leave one entry for two listed.
  // An empty list gets past this, but fails below for want of an entry page.
  if (files.size < listed.length) throw invalid("list of files");
  if (typeof entry !== "string" || files.get(entry)?.contentType !== "text/html") {
    throw invalid("entry page");
  }
  return { pathKey, title, isFolder, entry, files };
}

/**
 * Anything that isn't an object is read as an empty one and so fails at the path.
 */
function fileOf(file: unknown): [string, ArtifactFile] {
  const { path, contentType, contentBase64 } = isJsonObject(file) ? file : ({} as JsonObject);
  if (typeof path !== "string" || !isFilePath(path)) throw invalid(`path "${path}"`);
  if (typeof contentBase64 !== "string") throw invalid(`content of ${path}`);
  // Type and ending must agree: "image/png" with "logo.PNG" passes, with "logo.jpg" it doesn't.
  if (typeof contentType !== "string" || !EXTENSIONS_BY_TYPE.get(contentType)?.test(path)) {
    throw new Refusal(415, "unsupported_type", `${path} can't be published as ${contentType}.`);
  }
  return [path, { contentType, bytes: Buffer.from(contentBase64, "base64") }];
}

/**
 * Splitting at the slashes makes a leading, trailing or double slash show up as an empty name, so
 * "/a.css" and "a//b.css" fail just as "../a.css" does.
 */
const isFilePath = (path: string) =>
  path.length <= 512 &&
  !/[\p{Cc}\\%?#]/u.test(path) &&
  path.split("/").every((name) => !["", ".", ".."].includes(name));

const invalid = (what: string) => new Refusal(400, "invalid_artifact", `The ${what} is not valid.`);

/**
 * Counts decoded bytes, which are about three quarters of the base64 text that was sent.
 */
export const sizeOf = ({ files }: Pick<Upload, "files">) =>
  [...files.values()].reduce((sum, { bytes }) => sum + bytes.length, 0);
