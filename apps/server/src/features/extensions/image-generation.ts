// Turns a prompt into a PNG file in the project's "artifacts" folder, with the member's own OpenAI key.
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { ensureWritable, readStringField } from "../../core/changes/write-steps.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ApiError, invalidPayload } from "../../core/http/errors.ts";
import { resolveRealChildPath } from "../../core/real-paths/real-paths.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import {
  findManagedEngineWorkspace,
  markMissingWorkspaces,
} from "../../core/workspaces/registry.ts";
import { resolveWorkspaceWithoutBootstrap } from "../../core/workspaces/resolve.ts";
import type { ActionCall, ExtensionAction } from "./action.ts";
import { askOpenAi, findOpenAiKey, type SavedVariables } from "./openai.ts";

const OPENAI_IMAGE_GENERATION_EXTENSION_ID = "openai-image-generation";
const OPENAI_IMAGE_MODEL = "gpt-image-2";

export const OPENAI_IMAGE_GENERATION_EXTENSION_ACTIONS: readonly ExtensionAction[] = [
  {
    extensionId: OPENAI_IMAGE_GENERATION_EXTENSION_ID,
    action: "status",
    title: "OpenAI image generation status",
    description:
      "Check whether OpenAI image generation is configured and ready for Ombrelay extension actions.",
    inputSchema: { type: "object", properties: {}, additionalProperties: false },
    // Takes only the variables, so the status also answers on a read-only server.
    call: async ({ env }) => ({ result: await openAiImageGenerationStatus(env) }),
  },
  {
    extensionId: OPENAI_IMAGE_GENERATION_EXTENSION_ID,
    action: "image_generate",
    title: "Generate image artifact",
    description: "Generate a PNG image artifact using OpenAI image generation with gpt-image-2.",
    inputSchema: {
      type: "object",
      properties: {
        prompt: { type: "string", description: "Image prompt to turn into an artifact." },
        filename: { type: "string", description: "Optional output filename without extension." },
      },
      required: ["prompt"],
      additionalProperties: false,
    },
    call: generateOpenAiImageArtifact,
  },
];

/**
 * Saved variables are searched for `OPENAI_API_KEY` alone. Then comes the server's environment,
 * with `OMBRELAY_OPENAI_IMAGE_API_KEY` ahead of the general name.
 */
const resolveOpenAiImageApiKey = (env: SavedVariables) =>
  findOpenAiKey(env, {
    saved: ["OPENAI_API_KEY"],
    inherited: ["OMBRELAY_OPENAI_IMAGE_API_KEY", "OPENAI_API_KEY"],
  });

/**
 * Both flags say only that a key was found; nothing is sent to OpenAI. Variables that can't be
 * read give false and the reason, so that a client can show it.
 */
async function openAiImageGenerationStatus(env: SavedVariables) {
  const statusOf = (isReady: boolean, error: string | null) => ({
    configured: isReady,
    connected: isReady,
    model: OPENAI_IMAGE_MODEL,
    error,
  });
  try {
    return statusOf((await resolveOpenAiImageApiKey(env)) !== undefined, null);
  } catch (error) {
    return statusOf(false, messageOf(error));
  }
}

/**
 * Write permission, prompt, key, project and target path are checked before the paid request, and
 * the file is written after it. Keep that order when adding a check.
 */
async function generateOpenAiImageArtifact({ config, env, args, context }: ActionCall) {
  ensureWritable(config);
  const prompt = readStringField(args, "prompt");
  if (!prompt) throw invalidPayload("prompt is required");
  const key = await resolveOpenAiImageApiKey(env);
  if (!key) {
    const message =
      "OpenAI API key missing. Save OPENAI_API_KEY in Ombrelay Environment Variables or configure the OpenAI Image Gen extension.";
    throw new ApiError(400, "openai_api_key_missing", message);
  }
  const { id: workspaceId, path: folder } = await workspaceForContext(config, context);
  // A missing or blank filename falls back to the prompt, so two prompts can lead to the same
  // name.
  const name = slugifyImageArtifactName(readStringField(args, "filename") || prompt);

  // Also checked before the request, so that nobody pays for an image that can't be saved.
  await resolveRealChildPath(folder, `artifacts/${name}.png`);
  const image = await fetchOpenAiImage(key, prompt);
  // Can differ from the path checked above, since a number is added when the name is taken.
  const path = await saveUnderFreeName(folder, name, image);
  return {
    path,
    result: { path, bytes: image.byteLength, model: OPENAI_IMAGE_MODEL, workspaceId },
  };
}

/** A file that is there may be the member's own, or an earlier image of a prompt that began alike. */
async function saveUnderFreeName(folder: string, name: string, image: Uint8Array) {
  // With `fox.png` and `fox-2.png` present, the count goes from 1 to 3 and `artifacts/fox-3.png`
  // is returned. The loop ends only at a free name or at an error other than a taken one.
  for (let count = 1; ; count += 1) {
    // Without a blank or a bracket, so that the agent can link to it in a Markdown file as it is.
    const path = `artifacts/${name}${count === 1 ? "" : `-${count}`}.png`;
    // Resolved anew in each round, because the folder may have become a link while OpenAI was
    // drawing.
    const file = await resolveRealChildPath(folder, path);
    // Not recursive, so that a project folder deleted in the meantime isn't recreated.
    await mkdir(dirname(file)).catch(unlessTaken);
    // Throws the code that mkdir gives for an existing folder, so unlessTaken can treat both
    // alike.
    const beforeChange = async () => {
      if (await entryAt(file)) throw Object.assign(new Error(`${path} is taken`), { code: TAKEN });
    };
    // Asked again at the write: the agent may draw several images at once.
    const saved = await beforeChange()
      .then(() => replaceFile(file, image, { beforeChange }))
      .catch(unlessTaken);
    // Undefined means that the name was taken. This relies on replaceFile resolving to something
    // truthy; otherwise the image would be saved again under the next number.
    if (saved) return path;
  }
}

const TAKEN = "EEXIST";

/**
 * Turns a taken name into undefined and rethrows the rest, such as mkdir's ENOENT when the project
 * folder is gone.
 */
function unlessTaken(error: unknown): undefined {
  if (errorCodeOf(error) !== TAKEN) throw error;
}

/** The project that the caller works in, else the first. Missing projects are skipped. */
async function workspaceForContext(config: ServerConfig, context: ActionCall["context"]) {
  const { workspaces } = config;
  // Comes before the choice below, which passes over projects marked as missing.
  await markMissingWorkspaces(workspaces);
  // A project holds the folder if it is that folder or encloses it: `/work/site` holds
  // `/work/site/src`. A blank or absent field matches no project.
  const around = (field: string) => {
    const folder = readStringField(context, field);
    const holding = folder ? workspaces.filter(({ path }) => isOrLiesIn(path, folder)) : [];
    return findManagedEngineWorkspace(holding);
  };
  // The worktree counts only when the directory leads to no usable project.
  const workspace =
    around("directory") ?? around("worktree") ?? findManagedEngineWorkspace(workspaces);
  if (!workspace) {
    const message = "Workspace not found for OpenAI image generation";
    throw new ApiError(404, "workspace_not_found", message);
  }
  return resolveWorkspaceWithoutBootstrap(config, workspace.id);
}

function slugifyImageArtifactName(text: string): string {
  // A run of other characters becomes a single hyphen, so there is at most one to strip at either
  // end. What remains has no dot or slash and can't leave the folder, and the cut keeps it within
  // 48 characters.
  const words = text.toLowerCase().replace(/[^a-z0-9]+/g, "-");
  return words.replace(/^-|-$/g, "").slice(0, 48) || "ombrelay-image";
}

async function fetchOpenAiImage(key: string, prompt: string): Promise<Uint8Array> {
  const { data } = await askOpenAi({
    key,
    path: "/v1/images/generations",
    body: { model: OPENAI_IMAGE_MODEL, prompt },
    failure: {
      code: "openai_image_generation_failed",
      timedOut: "OpenAI image generation timed out. Check your connection and try again.",
      // Tried when OpenAI's answer has no `error.message`. The fixed sentence comes last, so there
      // is text to show in any case.
      messages: ({ message }) => [message, "OpenAI image generation failed."],
    },
  });
  // A `data` that isn't an array, or holds no object, ends in the same 502 as an empty image.
  const first = Array.isArray(data) ? data.find(isRecord) : undefined;
  // Buffer.from skips characters that aren't Base64 instead of throwing, so unusable text shows up
  // as zero bytes.
  const image = Buffer.from(readStringField(first, "b64_json"), "base64");
  if (image.byteLength > 0) return image;
  throw new ApiError(502, "openai_image_invalid_response", "OpenAI did not return image data.");
}
