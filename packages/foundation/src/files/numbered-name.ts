import { extname } from "node:path";

/** The name to try when earlier ones are taken: "report.pdf" for 1, "report (2).pdf" for 2. */
export function numberedName(name: string, count: number, extension = extname(name)): string {
  if (count === 1) return name;
  return `${name.slice(0, name.length - extension.length)} (${count})${extension}`;
}
