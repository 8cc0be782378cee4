import { Failure } from "./failure.ts";

/** A number of a query, or undefined when it isn't given. */
export function numberIn(query: URLSearchParams, name: string) {
  const text = query.get(name);
  if (text === null || text === "") return undefined;
  const number = Number(text);
  if (Number.isInteger(number) && number >= 0) return number;
  throw new Failure(400, "BadRequestError", `"${name}" must be a whole number.`);
}

export const flagIn = (query: URLSearchParams, name: string) =>
  ["true", "1"].includes(query.get(name) ?? "");

/** A text of a body, or undefined when it isn't given. */
export function textIn(body: Record<string, unknown>, name: string) {
  const value = body[name];
  if (value === undefined || value === null || typeof value === "string") return value ?? undefined;
  throw new Failure(400, "BadRequestError", `"${name}" must be text.`);
}
