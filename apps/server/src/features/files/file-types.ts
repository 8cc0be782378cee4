// What a file's name says about it: whether it is text, its content type, and its viewer.

/** Parses a table whose keys are extensions separated by spaces. */
const byExtension = (table: Record<string, string>): ReadonlyMap<string, string> =>
  new Map(
    Object.entries(table).flatMap(([keys, value]) => keys.split(" ").map((key) => [key, value])),
  );

/**
 * Consulted only after the tables below have no entry. "svg" isn't included, though its content is
 * text: both tables name it as an image.
 */
const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(
  [
    "md mdx markdown txt log",
    "csv tsv",
    "json jsonc yaml yml toml xml",
    "html htm ts tsx js jsx mjs cjs css scss",
  ].flatMap((group) => group.split(" ")),
);

/**
 * Goes before the general text type, so "csv" and "html" keep their specific types although they
 * are text extensions too.
 */
const CONTENT_TYPES = byExtension({
  "html htm": "text/html; charset=utf-8",
  svg: "image/svg+xml",
  png: "image/png",
  "jpg jpeg": "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  pdf: "application/pdf",
  docx: "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  csv: "text/csv; charset=utf-8",
  tsv: "text/tab-separated-values; charset=utf-8",
  xlsx: "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  xls: "application/vnd.ms-excel",
  ods: "application/vnd.oasis.opendocument.spreadsheet",
  pptx: "application/vnd.openxmlformats-officedocument.presentationml.presentation",
  "ppt pot": "application/vnd.ms-powerpoint",
  pptm: "application/vnd.ms-powerpoint.presentation.macroEnabled.12",
  potx: "application/vnd.openxmlformats-officedocument.presentationml.template",
  odp: "application/vnd.oasis.opendocument.presentation",
});

/**
 * Independent of the content types: "key" gets the slides viewer but is served as plain bytes.
 */
const PREVIEWS = byExtension({
  "md markdown mdx": "markdown",
  "csv tsv xlsx xls ods": "sheet",
  "ppt pptx pptm pot potx odp key sxi": "slides",
  docx: "document",
  "png jpg jpeg gif webp svg": "image",
  pdf: "pdf",
  "html htm": "html",
  jsx: "jsx",
});

// Not `extname`: a file named ".md" counts as Markdown.
const extensionOf = (path: string) => /\.([^./]*)$/.exec(path)?.[1]?.toLowerCase() ?? "";

/**
 * Letter case doesn't matter, so "NOTES.MD" is text. A name without a dot, such as "Makefile", has
 * the extension "" and isn't.
 */
export const isSupportedWorkspaceTextFilePath = (path: string): boolean =>
  TEXT_EXTENSIONS.has(extensionOf(path));

/**
 * "a.html" is found in the table, "a.ts" falls back to plain text, and "a.zip" to unspecified
 * bytes.
 */
export const contentTypeForPath = (path: string): string =>
  CONTENT_TYPES.get(extensionOf(path)) ??
  (isSupportedWorkspaceTextFilePath(path)
    ? "text/plain; charset=utf-8"
    : "application/octet-stream");

/**
 * "a.md" gives "markdown", "a.ts" gives "text", and "a.zip", which has no viewer here, gives
 * "external".
 */
export const artifactPreviewForPath = (path: string): string =>
  PREVIEWS.get(extensionOf(path)) ?? (isSupportedWorkspaceTextFilePath(path) ? "text" : "external");
