type Headers = Record<string, string[]>;

/**
 * The headers that turn a PDF which the site would display into a download, since the agent can't
 * read the PDF viewer. The site's file name stays. Undefined for any other response.
 */
export function pdfAsDownload(headers: Headers = {}): Headers | undefined {
  const nameOf = (wanted: string) =>
    Object.keys(headers).find((name) => name.toLowerCase() === wanted);
  const [type = ""] = headers[nameOf("content-type") ?? ""] ?? [];
  if (!/^\s*application\/pdf\b/i.test(type)) return undefined;
  const name = nameOf("content-disposition") ?? "Content-Disposition";
  const values = headers[name]?.map((value) => value.replace(/^\s*inline/i, "attachment"));
  return { ...headers, [name]: values ?? ["attachment"] };
}
