// Opens a voice session with OpenAI. The caller gets a short-lived secret and connects to OpenAI
// itself, so that the member's key never leaves the server.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { readStringField } from "../../core/changes/write-steps.ts";
import { ApiError } from "../../core/http/errors.ts";
import { askOpenAi, findOpenAiKey, type SavedVariables } from "./openai.ts";
import { ombrelayVoiceRealtimeInstructions } from "./voice-instructions.ts";

const OMBRELAY_VOICE_REALTIME_MODEL = "gpt-realtime-2";
const OMBRELAY_VOICE_TRANSCRIPTION_MODEL = "gpt-4o-transcribe";
/**
 * Counted in UTF-16 code units, as `slice` does: of 10,000 letters the first 6000 are kept.
 */
const MAX_CONTEXT_LENGTH = 6000;

/**
 * Shared by the tools that take no arguments; the schema rules out invented ones.
 */
const NO_PARAMETERS = { type: "object", properties: {}, additionalProperties: false };

/** The client that holds the connection executes these tools. */
const OMBRELAY_VOICE_REALTIME_TOOLS = [
  {
    type: "function",
    name: "ombrelay_snapshot",
    description:
      "Read the app's current UI control snapshot: route, status, narration and the metadata of the visible actions.",
    parameters: NO_PARAMETERS,
  },
  {
    type: "function",
    name: "ombrelay_list_actions",
    description:
      "List the app's semantic UI actions. Call this before ombrelay_execute_action whenever you lack the exact action id.",
    parameters: NO_PARAMETERS,
  },
  {
    type: "function",
    name: "ombrelay_execute_action",
    description:
      "Carry out a semantic UI action by its id. Prefer this over screen coordinates and over guessing at the page's elements.",
    parameters: {
      type: "object",
      properties: {
        actionId: {
          type: "string",
          description: "An id from the action list, such as composer.set_text or composer.send.",
        },
        args: {
          type: "object",
          description: "The action's arguments.",
          additionalProperties: true,
        },
      },
      required: ["actionId"],
      additionalProperties: false,
    },
  },
];

/** `request` may name a `model` and bring the chat's recent transcript as `sessionContext`. */
export async function createOpenAiRealtimeVoiceSession(env: SavedVariables, request: unknown) {
  // Saved variables go before inherited ones, and within a list the earlier name wins. A saved
  // OPENAI_API_KEY therefore beats an inherited OPENAI_REALTIME_API_KEY, but not a saved one.
  const key = await findOpenAiKey(env, {
    saved: ["OPENAI_REALTIME_API_KEY", "OPENAI_API_KEY"],
    inherited: ["OMBRELAY_OPENAI_REALTIME_API_KEY", "OPENAI_REALTIME_API_KEY", "OPENAI_API_KEY"],
  });
  // Stops before any request goes out, with a code by which the client can tell a missing key from
  // a refusal by OpenAI.
  if (!key) {
    const message =
      "OpenAI API key missing. Save OPENAI_API_KEY in Brivane Plenvo Environment Variables or configure the Voice Mode extension.";
    throw new ApiError(400, "openai_api_key_missing", message);
  }
  // `||` and not `??`, because a model that is missing, blank or no string is read as "", which
  // must lead to the default too.
  const model = readStringField(request, "model") || OMBRELAY_VOICE_REALTIME_MODEL;
  // An emoji takes two code units, so one that straddles the limit leaves half a pair at the end.
  // `toWellFormed` below turns that half into U+FFFD, which keeps the length and can be encoded as
  // UTF-8.
  const context = readStringField(request, "sessionContext").slice(0, MAX_CONTEXT_LENGTH);
  const answer = await askOpenAi({
    key,
    path: "/v1/realtime/client_secrets",
    // Truncating may have split a surrogate pair.
    body: { session: sessionOf(model, context.toWellFormed()) },
    failure: {
      code: "openai_realtime_failed",
      timedOut: "OpenAI didn't answer in time. Check your connection and try again.",
      // These come after a message in OpenAI's own answer, such as "No credit". The status text
      // may be empty, as it is over HTTP/2, hence the fixed sentence behind it.
      messages: (_answer, { statusText }) => [
        statusText,
        "Failed to create OpenAI Realtime session",
      ],
    },
  });
  // A successful status doesn't prove that there is a secret. An answer without one becomes a 502,
  // since the fault lies with neither the member's request nor the key lookup.
  const { clientSecret, expiresAt } = readOpenAiClientSecret(answer);
  if (!clientSecret) {
    const message = "OpenAI did not return a usable Realtime client secret";
    throw new ApiError(502, "openai_realtime_invalid_response", message);
  }
  // The model is told because the default may have replaced the one asked for. Tools go back by
  // name only: their full definitions are already part of the session that OpenAI holds.
  return {
    ok: true,
    clientSecret,
    expiresAt,
    model,
    transcriptionModel: OMBRELAY_VOICE_TRANSCRIPTION_MODEL,
    tools: OMBRELAY_VOICE_REALTIME_TOOLS.map(({ name }) => name),
  };
}

/**
 * The settings are fixed here, before the client connects. With "server_vad" OpenAI itself decides
 * when the member has finished: 320 ms of silence end a turn, and 300 ms from before the detected
 * speech are kept so that the first syllable isn't lost. Speaking during a reply interrupts it. An
 * empty `context` leaves the plain instructions.
 */
const sessionOf = (model: string, context: string) => ({
  type: "realtime",
  model,
  output_modalities: ["audio"],
  audio: {
    input: {
      transcription: { model: OMBRELAY_VOICE_TRANSCRIPTION_MODEL, language: "en" },
      turn_detection: {
        type: "server_vad",
        threshold: 0.58,
        silence_duration_ms: 320,
        prefix_padding_ms: 300,
        create_response: true,
        interrupt_response: true,
      },
    },
  },
  instructions: ombrelayVoiceRealtimeInstructions(context),
  tool_choice: "auto",
  tools: OMBRELAY_VOICE_REALTIME_TOOLS,
});

/** OpenAI has returned the secret in three shapes; only one includes its expiry. */
function readOpenAiClientSecret({ client_secret: secret, value }: Record<string, unknown>) {
  // The inner `value` shadows the parameter's. Once `client_secret` is an object, only its own
  // fields count: `{ client_secret: {} }` gives "", which the caller reports as an invalid
  // response.
  if (isRecord(secret)) {
    const { value, expires_at: expiresAt } = secret;
    return {
      clientSecret: typeof value === "string" ? value : "",
      expiresAt: typeof expiresAt === "number" ? expiresAt : null,
    };
  }
  // Either field may hold the bare secret: for `{ value: "abc" }` the first candidate is undefined
  // and the second is taken.
  const plain = [secret, value].find((text) => typeof text === "string");
  return { clientSecret: plain ?? "", expiresAt: null };
}
