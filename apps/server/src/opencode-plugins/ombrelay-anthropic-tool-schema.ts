// Anthropic's models take a tool only when its arguments are one plain object. A connector's tool that
// begins with a choice of several ("anyOf" and the like) would have every request of the chat refused.
// All models get the plain form: the engine doesn't say here which one asks, and it suits them all.

import { unescape as percentDecoded } from "node:querystring";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import type { EnginePlugin } from "./engine-hooks.ts";

export const anthropicToolSchema: EnginePlugin = async () => ({
  "tool.describe"(_tool, definition) {
    const root = definition.parameters;
    const { anyOf, oneOf, allOf, $ref, ...others } = root;
    if (others["type"] === "object" && !anyOf && !oneOf && !allOf && !$ref) return;
    definition.parameters = { ...others, type: "object", ...argumentsOf(root, root) };
  },
});

type Arguments = { properties: Record<string, unknown>; required: string[] };

/** Every argument that some form of the schema takes. The tool itself still validates each call. */
function argumentsOf(schema: unknown, root: unknown, around: readonly unknown[] = []): Arguments {
  // A schema may refer to itself.
  if (!isRecord(schema) || around.includes(schema)) return { properties: {}, required: [] };
  const { properties, required, anyOf, oneOf, allOf, $ref } = schema;
  const formsIn = (list: unknown) =>
    Array.isArray(list) ? list.map((form) => argumentsOf(form, root, [...around, schema])) : [];
  const own = {
    properties: isRecord(properties) ? properties : {},
    required: Array.isArray(required) ? required : [],
  };
  const together = [
    own,
    ...formsIn([referredTo($ref, root)]),
    ...formsIn(allOf),
    ...[anyOf, oneOf].map((choice) => either(formsIn(choice))),
  ];
  return {
    properties: merged(together, "allOf"),
    required: [...new Set(together.flatMap((form) => form.required))],
  };
}

/** The part of the schema that a local reference such as "#/$defs/add" points at. */
function referredTo(reference: unknown, root: unknown): unknown {
  if (typeof reference !== "string" || !reference.startsWith("#/")) return undefined;
  let found = root;
  for (const segment of reference.slice(2).split("/")) {
    const key = percentDecoded(segment).replaceAll("~1", "/").replaceAll("~0", "~");
    found = typeof found === "object" && found !== null ? Reflect.get(found, key) : undefined;
  }
  return found;
}

/** Only what all the forms require is required. */
function either(forms: Arguments[]): Arguments {
  const [first, ...others] = forms;
  const required = first?.required.filter((name) =>
    others.every((form) => form.required.includes(name)),
  );
  return { properties: merged(forms, "anyOf"), required: required ?? [] };
}

/** An argument that the forms describe differently keeps all its descriptions. */
function merged(forms: Arguments[], joint: "allOf" | "anyOf") {
  const found = new Map<string, Map<string, unknown>>();
  for (const [name, schema] of forms.flatMap((form) => Object.entries(form.properties))) {
    found.set(name, (found.get(name) ?? new Map()).set(JSON.stringify(schema), schema));
  }
  return Object.fromEntries(
    [...found].map(([name, schemas]) => {
      const different = [...schemas.values()];
      return [name, different.length === 1 ? different[0] : { [joint]: different }];
    }),
  );
}
