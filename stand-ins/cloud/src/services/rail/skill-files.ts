/** The folder of an organisation skill, as the rail lists it. */
import { hash } from "node:crypto";

export function listFolder(contents: Record<string, string>) {
  const files = Object.entries(contents)
    .map(([path, text]) => ({ path, size: Buffer.byteLength(text), sha256: hash("sha256", text) }))
    .sort((a, b) => Buffer.from(a.path).compare(Buffer.from(b.path)));
  const field = (text: string) => `${Buffer.byteLength(text)}:${text}`;
  const stream = files.map(({ path, sha256 }) => field(path) + field(sha256)).join("");
  return { digest: hash("sha256", stream), files };
}
