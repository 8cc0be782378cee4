import { join } from "node:path";
import { writePage } from "page-stand-in";
import { installEdition } from "../build/edition.ts";
import { ROOT } from "../start/places.ts";

/** Installs the normal edition of the last build with the stand-in page, and returns the app's path. */
export async function installBuiltApp(resources: string): Promise<string> {
  const { app } = installEdition(join(ROOT, "dist/packaged/normal"), resources);
  await writePage(join(resources, "app-dist"));
  return app;
}
