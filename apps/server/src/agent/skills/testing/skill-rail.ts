import { digestOf } from "@ombrelay/foundation/values/secrets";
import { skillFolderDigest } from "../org-copies/listing.ts";
import type { SkillOnRail } from "../org-copies/rail-files.ts";

/** Responds to a request in place of the rail, unless it returns undefined. */
type Intercept = (path: string) => Response | undefined | Promise<Response | undefined>;

/** A rail that serves one skill of these files. `asked` holds their paths, and "" for the listing. */
export function skillOnRail(contents: Record<string, string>, intercept?: Intercept) {
  const files = Object.entries(contents).map(([path, text]) => ({
    path,
    size: Buffer.byteLength(text),
    sha256: digestOf(text),
  }));
  const digest = skillFolderDigest(files);
  const listing = { organization: "org", plugin: "p", skill: "s", digest, files };
  const asked: string[] = [];
  const skill: SkillOnRail = {
    capability: "plugin:p:s",
    digest,
    rail: {
      url: "https://rail.example/mcp/agent",
      headers: {},
      async fetch(address) {
        const path = new URL(address).searchParams.get("path") ?? "";
        asked.push(path);
        const answer = await intercept?.(path);
        return answer ?? (path ? new Response(contents[path]) : Response.json(listing));
      },
    },
  };
  return { ...skill, listing, asked };
}
