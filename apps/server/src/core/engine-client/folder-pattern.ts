/** The pattern under which the engine's "external_directory" rules hold everything in a folder. */
export const externalDirectoryKey = (folder: string): string =>
  `${withoutTrailingSlashes(folder.trim().replaceAll("\\", "/"))}/*`;

/** A loop, since the same as a pattern takes quadratic time on a path made to be slow. */
export function withoutTrailingSlashes(path: string): string {
  let end = path.length;
  while (path[end - 1] === "/") end -= 1;
  return path.slice(0, end);
}
