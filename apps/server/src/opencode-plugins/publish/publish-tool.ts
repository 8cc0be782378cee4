/*
 * Defines the tool with which the model publishes a page or folder, and words the answer it gets
 * back. A call checks the title, finds the target, asks for permission and only then has the local
 * server publish. The server's result goes both into the call's metadata and, as lines of text, to
 * the model. Finding the target may already move a file, so from there on success and failure
 * alike have to report the new path.
 */
import { nonBlank } from "@ombrelay/foundation/values/texts";
import {
  type ArtifactApproval,
  PUBLISH_PERMISSION,
  type PublishResult,
  TITLE_MAX_CHARS,
} from "@ombrelay/types/artifacts";
import * as z from "zod";
import { contentState } from "../../core/artifacts/content-state.ts";
import { describeSkipped } from "../../core/artifacts/skipped-files.ts";
import { titleTooLong } from "../../core/artifacts/title.ts";
import type { PluginTool } from "../engine-hooks.ts";
import { callLocalServer } from "../loopback-call.ts";
import type { PresentContext } from "../present/feature.ts";
import { turnOf } from "../present/presenting.ts";
import { pageToPublish } from "./chat-page.ts";
import { askPermission, toolFailure, withFailureCodes } from "./tool-failures.ts";

export const createPublishTool = (context: PresentContext): PluginTool => ({
  description:
    "Publishes an .html page, a .jsx component or a folder with an index.html as an artifact of the member's organisation, and gives its link. Nobody outside the organisation can open it. A folder is published with all that is in it, so give the page one of its own. Publishing the same path again makes a new version at the same link.",
  args: {
    path: z.string().describe("The path of the file or folder"),
    title: z.string().optional().describe("A short title; by default the page's own"),
  },
  execute: withFailureCodes("publish_failed", async (args, call) => {
    const title = nonBlank(args["title"]) ?? "";
    // Checked before pageToPublish, which may move a file: a title that is too long must fail
    // while nothing has changed yet.
    const tooLong = titleTooLong(title);
    if (tooLong)
      throw toolFailure("title_too_long", tooLong, {
        limit: TITLE_MAX_CHARS,
        length: title.length,
      });
    const {
      absolute: path,
      relative,
      isMoved,
    } = await pageToPublish(context, String(args["path"]), call);
    const moved = isMoved ? `The file is now at ${path}; use that path from now on.` : undefined;

    try {
      // Taken before the member is asked, so the state that is sent describes the content as it
      // was before the wait for an answer.
      const state = await contentState(path);
      const approval: ArtifactApproval = { permission: PUBLISH_PERMISSION, path };
      // An empty relative path is asked about as ".", since a permission request needs something
      // to name.
      await askPermission(call, PUBLISH_PERMISSION, relative || ".", { approval, title });
      const sessionId = await context.chatOfCall(call.sessionID);
      const body = { path, state, title, sessionId, turnId: await turnOf(context.client, call) };
      const request = { body, env: context.env, signal: call.abort };
      const result = (await callLocalServer("/app/artifacts/publish", request)) as PublishResult;
      call.metadata({ artifact: result });
      return [...linesAbout(result), ...(moved ? [moved] : [])].join("\n");
    } catch (error) {
      // The move isn't undone when publishing fails or is refused, so the model must learn the
      // path here too. Changing the message in place keeps the error's class and other fields.
      if (moved && error instanceof Error) error.message += `\n${moved}`;
      throw error;
    }
  }),
});

/** Another value of the cloud's is passed over in silence. */
function whoCanOpenIt({ access, organisation }: PublishResult): string[] {
  if (access === "owner") return ["Only the member can open it."];
  if (access === "members") return ["The member and the people they shared it with can open it."];
  if (access !== "organization") return [];
  // Members of several may have another one in mind than the one that is chosen.
  const named = organisation
    ? `the organisation ${JSON.stringify(organisation)}`
    : "the member's organisation";
  // JSON.stringify puts the name in quotes and escapes quotes and line breaks in it, so it stays
  // one piece within the sentence.
  return [`Everyone in ${named} can open it, and nobody else.`];
}

/** What a published folder can hold instead, by the reason for which a file was left out. */
const WAYS_IN = new Map([
  [
    "type not allowed",
    "make fonts WOFF2 and pictures PNG, JPEG or WebP, and link to where films and sounds are online",
  ],
  ["name not allowed", 'leave "%", "#", "?" and "\\" out of their names'],
]);

function linesAbout(result: PublishResult) {
  const { path, title, link, version, files, skipped = [], skippedCount, notes = [] } = result;
  // Gives ", 1 file" or ", 3 files", and nothing when the result has no count.
  const size = files === undefined ? "" : `, ${files} ${files === 1 ? "file" : "files"}`;
  const leftOut = describeSkipped(skipped, { total: skippedCount }).map((line) => `- ${line}`);
  // Goes through the reasons, not the files, so ten films left out still give their advice once.
  // Reasons without an entry in WAYS_IN add none.
  const waysIn = [...WAYS_IN].flatMap(([reason, way]) =>
    skipped.some((file) => file.reason === reason) ? way : [],
  );
  const advice = `If the page uses these files, ${waysIn.join(", and ")}. Then publish it again.`;
  return [
    `Published ${path} as "${title}" (version ${version}${size}): ${link}`,
    ...whoCanOpenIt(result),
    ...(leftOut.length > 0 ? ["Left out:", ...leftOut] : []),
    ...(waysIn.length > 0 ? [advice] : []),
    ...notes,
  ];
}
