import { secretsMatch } from "@ombrelay/foundation/values/secrets";
import { getArtifactsPort } from "./artifacts-port.ts";

/** Carries the member key. It is never forwarded to the engine. */
export const MEMBER_HEADER = "x-brivane-member";

/**
 * Whether the desktop itself sent the request. The engine and the shells it opens also hold a
 * token of this server, but never learn the key.
 */
export const isMemberRequest = ({ headers }: Pick<Request, "headers">): boolean =>
  secretsMatch(headers.get(MEMBER_HEADER), getArtifactsPort()?.memberKey);
