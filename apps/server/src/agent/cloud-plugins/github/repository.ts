// Reads a public repository through GitHub's API and its raw-file host, without credentials.

import { BodyTooLargeError, readBodyWithin } from "@ombrelay/foundation/async/bounded-read";
import { GITHUB_API_BASE, GITHUB_RAW_BASE } from "@ombrelay/foundation/build/build-settings";
import { type AppVariable, appVariable } from "@ombrelay/foundation/process/app-variables";
import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textFieldsOf } from "@ombrelay/foundation/values/texts";
import { ApiError } from "../../../core/http/errors.ts";
import { listOf } from "../stored-values.ts";
import { type PluginSource, type RefAndFolder, refCandidates } from "./source.ts";

/**
 * Covers a request as a whole, since the same signal bounds both the wait for the response and the
 * reading of its body.
 */
const REQUEST_MS = 20_000;
/** Well above the largest tree that GitHub sends. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024;
/**
 * The keys also appear in the messages of failed requests, as in "Failed to fetch plugin data".
 */
const ACCEPT = { data: "application/vnd.github+json", file: "text/plain" };

export type Fetch = (address: string, options: RequestInit) => Promise<Response>;

export type Repository = RefAndFolder & {
  /** The git object id of each file, by its path. */
  files: Map<string, string>;
  /** GitHub cuts the listing of a very large repository short. */
  isTruncated: boolean;
  /**
   * Takes a path from the top of the repository, as in the keys of `files`, and not from the
   * plugin's folder.
   */
  read(path: string, signal?: AbortSignal): Promise<string>;
};

const baseOf = (variable: AppVariable, usual: string) =>
  withoutTrailingSlashes(appVariable(variable) ?? usual);

/**
 * Encodes each segment but keeps the slashes: "a b/c#d.md" becomes "a%20b/c%23d.md". Unencoded,
 * the "#" would cut the address short.
 */
const encodePath = (path: string) => path.split("/").map(encodeURIComponent).join("/");

/** Opens the repository at the first candidate ref whose tree loads. */
export async function openRepository(
  source: PluginSource,
  askedRef: string | undefined,
  fetch: Fetch,
): Promise<Repository> {
  const name = encodePath(`${source.owner}/${source.repo}`);
  const api = `${baseOf("OMBRELAY_GITHUB_API_BASE", GITHUB_API_BASE)}/repos/${name}`;
  const raw = `${baseOf("OMBRELAY_GITHUB_RAW_BASE", GITHUB_RAW_BASE)}/${name}`;
  // Rejects with an `ApiError` if the request fails, and with a `SyntaxError` if the answer isn't
  // JSON.
  const data = async (path: string) =>
    fieldsOf(JSON.parse(await fetchText(fetch, "data", api + path)));

  async function openAt({ ref, dir }: RefAndFolder): Promise<Repository> {
    // The ref must be a single segment here, so "release/2" is sent as "release%2F2". Raw
    // addresses keep the slash instead.
    const { tree, truncated } = await data(`/git/trees/${encodeURIComponent(ref)}?recursive=1`);
    // Folders are listed in the tree as well; only blobs are files.
    const blobs = listOf(tree, (entry) =>
      entry.type === "blob" ? textFieldsOf(entry, "path", "sha") : undefined,
    );
    return {
      ref,
      dir,
      files: new Map(blobs.map(({ path, sha }) => [path, sha])),
      isTruncated: truncated === true,
      read: (path, signal) =>
        fetchText(fetch, "file", `${raw}/${encodePath(`${ref}/${path}`)}`, signal),
    };
  }

  const candidates = refCandidates(source, askedRef);
  if (candidates.length === 0) {
    // A failed lookup of the default branch is not reported yet. "main" is tried instead, and if
    // GitHub can't be reached, that request throws the error the user sees.
    const branch = (await data("").catch(() => undefined))?.default_branch;
    return openAt({ ref: nonBlank(branch) ?? "main", dir: null });
  }
  // Any error moves on to the next candidate, and the last one is thrown when none loads. There is
  // at least one candidate here, so it is set by then.
  let failure: unknown;
  for (const candidate of candidates) {
    try {
      return await openAt(candidate);
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

async function fetchText(
  fetch: Fetch,
  what: keyof typeof ACCEPT,
  address: string,
  stop?: AbortSignal,
): Promise<string> {
  // Either the time limit or the caller's own signal ends the request.
  const signal = AbortSignal.any([AbortSignal.timeout(REQUEST_MS), ...(stop ? [stop] : [])]);
  const headers = { Accept: ACCEPT[what], "User-Agent": "ombrelay-server" };
  const response = await fetch(address, { headers, signal }).catch((cause) =>
    noAnswer(cause, stop),
  );
  const failed = (detail: string) =>
    new ApiError(
      502,
      "plugin_fetch_failed",
      `Failed to fetch plugin ${what} (${response.status}): ${detail}`,
    );
  // The body is read before the status is checked, because the text of a refusal goes into the
  // error message.
  const body = await readBodyWithin(response, { maxBytes: MAX_ANSWER_BYTES, signal }).catch(
    (error) => {
      if (error instanceof BodyTooLargeError) throw failed(`${address} is too large`);
      return noAnswer(error, stop);
    },
  );
  const text = new TextDecoder().decode(body);
  if (!response.ok) throw failed(text || address);
  // GitHub sends even a repository's HTML files as plain text.
  if (response.headers.get("content-type")?.includes("text/html")) {
    throw failed("a web page answered in its place, perhaps a network's sign-in page");
  }
  return text;
}

/**
 * An abort by the caller is thrown on unchanged, so it isn't mistaken for a network failure.
 * Everything else, the time limit included, becomes a 502. Returning `never` lets both `catch`
 * handlers keep the type of the successful result.
 */
function noAnswer(cause: unknown, stop?: AbortSignal): never {
  if (stop?.aborted) throw cause;
  const message = "GitHub doesn't answer. Check the internet connection, and try again.";
  throw new ApiError(502, "plugin_fetch_failed", message, undefined, { cause });
}
