// What crosses between the server and the worker that prepares pages.

/** As its author wrote it. Only a component file ("jsx") uses the title, and a script ("js") goes up as it is. */
export type PageFile = {
  kind: "html" | "jsx" | "css" | "js";
  bytes: Uint8Array;
  title?: string;
  /** Below the folder that is published. */
  path?: string;
};

export type PageJob = {
  files: readonly PageFile[];
  /** What the files go up as. Without it they are shown to the member alone, and not judged. */
  publishedAs?: "page" | "folder";
  /** The paths of all files of a folder, pictures and data among them. */
  published?: readonly string[];
};

/** The changed files' new bytes by their position, and notes about the page for the agent. */
export type PreparedPage =
  | { changed: Map<number, Uint8Array>; notes: string[] }
  /** Why the page must not be published. */
  | { refusal: string }
  /** Why it can't be compiled, and the position of the file that failed. */
  | { error: string; at?: number };

/** An HTML page, or a component file, which alone uses the title. */
export type PageSource = { kind: "html" | "jsx"; code: string; title?: string | undefined };

/** The compiled page, or one sentence that says why there is none. */
export type Compiled = { html: string } | { error: string };
