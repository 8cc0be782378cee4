// Reads the token and the workspace from the page's URL.

/** Takes the token out of a fragment such as "#token=abc&view=1"; the rest stays as it was written. */
export function takeToken(fragment: string): { token: string; rest: string } {
  const parts = fragment.replace(/^#/, "").split("&");
  const isToken = (part: string) => new URLSearchParams(part).has("token");
  const token = new URLSearchParams(parts.find(isToken)).get("token")?.trim() ?? "";
  return { token, rest: parts.filter((part) => !isToken(part)).join("&") };
}

/** The id in "/w/ID/ui". */
export function workspaceIn(path: string): string | undefined {
  const pieces = path.split("/").filter(Boolean);
  const id = pieces.includes("w") ? pieces[pieces.indexOf("w") + 1] : undefined;
  return id && decodeURIComponent(id);
}

/** Builds a path in which each interpolated value stays one segment. */
export const path = (texts: TemplateStringsArray, ...values: string[]): string =>
  String.raw(texts, ...values.map(encodeURIComponent));
