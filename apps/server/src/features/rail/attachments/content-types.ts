/**
 * Pairs file extensions with the MIME types of mail attachments. Keys include the leading dot, so
 * neither "pdf" nor ".PDF" finds an entry, and an extension that isn't listed gives undefined. The
 * prefix is shared by `.docx`, `.xlsx` and `.pptx`.
 */
const OFFICE = "application/vnd.openxmlformats-officedocument";

/** A mail attachment's content type, by its extension in lower case. */
export const CONTENT_TYPES: ReadonlyMap<string, string> = new Map([
  [".pdf", "application/pdf"],
  [".txt", "text/plain"],
  [".csv", "text/csv"],
  [".html", "text/html"],
  [".htm", "text/html"],
  [".json", "application/json"],
  [".xml", "application/xml"],
  [".zip", "application/zip"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".svg", "image/svg+xml"],
  [".doc", "application/msword"],
  [".docx", `${OFFICE}.wordprocessingml.document`],
  [".xls", "application/vnd.ms-excel"],
  [".xlsx", `${OFFICE}.spreadsheetml.sheet`],
  [".ppt", "application/vnd.ms-powerpoint"],
  [".pptx", `${OFFICE}.presentationml.presentation`],
  [".msg", "application/vnd.ms-outlook"],
  [".md", "text/markdown"],
]);
