// Reads the address of a plugin's repository as a member types or pastes it.
import { GITHUB_WEB_HOST } from "@ombrelay/foundation/build/build-settings";
import { ApiError } from "../../../core/http/errors.ts";

const GITHUB_OWNER_RE = /^[A-Za-z0-9-]+$/;
/** Not "." or "..", which would change the path of a request. */
const GITHUB_REPO_RE = /^(?!\.\.?$)[\w.-]+$/;

export type PluginSource = {
  owner: string;
  repo: string;
  /** What follows "/tree/": a ref and a folder, either of which may hold slashes. */
  treeSegments: string[];
};

const invalid = (message: string) => new ApiError(400, "invalid_plugin_url", message);

export function parseClaudePluginSource(address: string): PluginSource {
  const text = address.split(/[?#]/, 1)[0]!.trim();
  if (!text) throw invalid("GitHub URL is required");
  const [, host, path = ""] =
    /^(?:https?:\/\/)?(?:([A-Za-z0-9.-]+\.[A-Za-z]{2,})\/)?(.*)$/s.exec(text) ?? [];
  if (host && host !== GITHUB_WEB_HOST) {
    throw invalid(`Only plugins on ${GITHUB_WEB_HOST} are supported`);
  }
  const [owner = "", named = "", view, ...rest] = path.split("/").filter(Boolean);
  const repo = named.replace(/\.git$/, "");
  if (!GITHUB_OWNER_RE.test(owner) || !GITHUB_REPO_RE.test(repo)) {
    throw invalid(`Expected the address of a repository: https://${GITHUB_WEB_HOST}/owner/repo`);
  }
  return { owner, repo, treeSegments: view === "tree" ? rest : [] };
}

export type RefAndFolder = { ref: string; dir: string | null };

/** The ways to split the address into a ref and a folder, in the order to try them. */
export function refCandidates({ treeSegments }: PluginSource, ref?: string): RefAndFolder[] {
  const splits = treeSegments.map((_, at) => ({
    ref: treeSegments.slice(0, at + 1).join("/"),
    dir: treeSegments.slice(at + 1).join("/") || null,
  }));
  if (!ref) return splits;
  const named = splits.find((split) => split.ref === ref) ?? splits[0];
  return [{ ref, dir: named?.dir ?? null }];
}
