// What crosses between the server and the compiler's worker.

/** An HTML page, or a component file, which alone uses the title. */
export type PageSource = { kind: "html" | "jsx"; code: string; title?: string | undefined };

/** The compiled page, or one sentence that says why there is none. */
export type Compiled = { html: string } | { error: string };
