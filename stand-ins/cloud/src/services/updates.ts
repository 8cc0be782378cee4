/** The update feed: a folder of static files that anyone may read. */
import { openAsBlob, statSync } from "node:fs";
import { basename, join } from "node:path";
import { type Endpoint, errorObject, Refusal, type Service } from "../service.ts";

export function createUpdates(folder: string | undefined): Service {
  const serve: Endpoint = async (_request, { below = "", name = "" }) => {
    const isInside = [below, name].every((part) => part === basename(part) && part !== "..");
    const path = folder && isInside ? join(folder, below, name) : "";
    if (!statSync(path, { throwIfNoEntry: false })?.isFile()) {
      throw new Refusal(404, "not_found", "The update feed has no such file.");
    }
    const file = await openAsBlob(path);
    return new Response(file, { headers: { "content-length": String(file.size) } });
  };
  return {
    showsContent: false,
    errorBody: errorObject,
    // The beta edition and each pinned version have a folder of their own.
    endpoints: { "GET /installers/:name": serve, "GET /installers/:below/:name": serve },
  };
}
