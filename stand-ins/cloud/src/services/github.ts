/** GitHub's API and raw-file host, over a folder of OWNER/REPO folders whose one branch is "main". */
import { hash } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { Refusal, type Service } from "../service.ts";

export const EXAMPLE_REPOSITORIES = join(import.meta.dirname, "..", "..", "github");
const BRANCH = "main";

const notFound = () => new Refusal(404, "not_found", "Not Found");

export function createGithub(folder: string): Service {
  /** The files of a repository by their paths in it. */
  async function filesOf({ owner = "", repo = "", ref = BRANCH }: Record<string, string>) {
    // A name has to start with a word character and can hold no slash, so `..` is refused and the
    // joined path stays inside the folder. Routes without a `ref` get the default branch.
    if (ref !== BRANCH || ![owner, repo].every((name) => /^\w[\w.-]*$/.test(name)))
      throw notFound();
    const root = join(folder, owner, repo);
    // A repository without a folder makes `readdir` fail, which becomes the same 404 as a bad
    // name.
    const entries = await readdir(root, { recursive: true, withFileTypes: true }).catch(() => {
      throw notFound();
    });
    const files = entries
      .filter((one) => one.isFile())
      .map((one) => join(one.parentPath, one.name));
    // Keys use forward slashes on every platform, since they are compared with URL paths:
    // `src\a.ts` becomes `src/a.ts`.
    return new Map(files.map((file) => [relative(root, file).replaceAll("\\", "/"), file]));
  }

  return {
    showsContent: true,
    errorBody: ({ message }) => ({ message }),
    endpoints: {
      async "GET /github/api/repos/:owner/:repo"(_request, params) {
        // Called only for its 404; the files themselves are not needed.
        await filesOf(params);
        return Response.json({ default_branch: BRANCH });
      },
      async "GET /github/api/repos/:owner/:repo/git/trees/:ref"(_request, params) {
        // Folders get no entry of their own, only files do. The hash is taken from the bytes on
        // each call, so an edited file gets a new one.
        const tree = [...(await filesOf(params))].map(async ([path, file]) => ({
          type: "blob",
          path,
          sha: hash("sha1", await readFile(file)),
        }));
        return Response.json({ tree: await Promise.all(tree), truncated: false });
      },
      async "GET /github/raw/:owner/:repo/:ref/:path+"(_request, params) {
        // The path is looked up among the listed files and never joined to the folder, so one with
        // `..` finds nothing.
        const file = (await filesOf(params)).get(params["path"] ?? "");
        if (!file) throw notFound();
        return new Response(await readFile(file, "utf8"));
      },
    },
  };
}
