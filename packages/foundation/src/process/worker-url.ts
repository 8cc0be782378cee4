// Where the file of a worker thread lies: among the sources, in a build, or in the packaged app.

/** The build bundles each file of such a name. */
type WorkerName = `${string}-worker`;

/**
 * The worker named `file` (without extension) beside the module at `base`. A worker cannot start from
 * inside the app's archive, so the packager keeps these files in the archive's unpacked twin.
 */
export function workerUrl(base: string | URL, file: WorkerName): URL {
  const isSource = new URL(base).pathname.endsWith(".ts");
  const url = new URL(`${file}${isSource ? ".ts" : ".mjs"}`, base);
  url.pathname = url.pathname.replace(/\/app\.asar(?:\.unpacked)?\//, "/app.asar.unpacked/");
  return url;
}
