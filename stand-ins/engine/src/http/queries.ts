import { z } from "zod";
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

/** A body of this shape, or a refusal that tells what doesn't fit. */
export function readShape<Shape extends z.ZodType>(shape: Shape, body: unknown): z.infer<Shape> {
  const read = shape.safeParse(body);
  if (read.success) return read.data;
  throw new Failure(400, "BadRequestError", z.prettifyError(read.error));
}
