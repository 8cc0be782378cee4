/** The models this cloud offers, with the facts that its list gives. */
const chatModel = {
  type: "chat",
  endpoint: "/v1/chat/completions",
  capabilities: [] as string[],
  supported_parameters: ["reasoning_effort"],
  reasoning_levels: ["low", "high", "max"],
  default_reasoning_level: "max" as string | null,
  context_window: 200_000,
  context_length: 200_000,
  input_modalities: ["text", "image"],
  output_modalities: ["text"],
  tool_calling: true,
};

export const MODELS = [
  { id: "zur-5.3-flash", ...chatModel },
  // The same model at another price: never offered, but sent in place of the plain one.
  { id: "zur-5.3-flash-cache", ...chatModel },
  {
    id: "zur-5.3-udido",
    ...chatModel,
    reasoning_levels: ["none", "high"],
    default_reasoning_level: "high",
    context_window: 400_000,
  },
  {
    id: "zur-5.3-plain",
    ...chatModel,
    supported_parameters: [],
    reasoning_levels: [],
    default_reasoning_level: null,
    context_window: 64_000,
    context_length: 64_000,
    input_modalities: ["text"],
  },
];

export type Model = (typeof MODELS)[number];
