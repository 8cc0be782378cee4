// The errors of the artifact routes, and those that several of them give.
import { readableSize } from "@ombrelay/foundation/values/amounts";
import { type ArtifactFailureCode, failureNumbers } from "@ombrelay/types/artifact-failures";
import { ApiError } from "../../core/http/errors.ts";

/** The details are those of the code's numbers that `numbers` holds; without any there are none. */
export function artifactError(
  status: number,
  code: ArtifactFailureCode,
  message: string,
  numbers: Record<string, unknown> = {},
): ApiError {
  const details = failureNumbers(code, numbers);
  return new ApiError(status, code, message, Object.keys(details).length > 0 ? details : undefined);
}

export const notFoundError = (kind: "file" | "folder", relative: string) =>
  artifactError(404, "file_not_found", `There is no ${kind} at ${relative || "."}.`);

export const notAFileError = (relative: string) =>
  artifactError(400, "not_a_file", `${relative} is not a file.`);

export const SHRINK_IT = "Shrink it, for example by compressing images, and try again.";

/** It names the excess too, because a size just over the cap rounds to the cap. */
export const overVersionMessage = (what: string, size: number, limit: number): string =>
  `${what} is too large to publish. It is ${readableSize(size)}, ${readableSize(size - limit)} more than the ${readableSize(limit)} a version can hold. ${SHRINK_IT}`;
