import { secretsMatch } from "@ombrelay/foundation/values/secrets";
import type { Actor } from "../http/actor.ts";
import { getArtifactsPort } from "./artifacts-port.ts";

/** Carries the member key. It is never forwarded to the engine. */
export const MEMBER_HEADER = "x-brivane-member";

/**
 * Whether the desktop itself sent the request. The engine and the shells it opens also hold a
 * token of this server, but never learn the key.
 */
export const isMemberRequest = ({ headers }: Pick<Request, "headers">): boolean =>
  secretsMatch(headers.get(MEMBER_HEADER), getArtifactsPort()?.memberKey);

/**
 * Whether the caller may answer what the agent asks. A server by itself has no window, and its agent
 * would wait for ever. There an owner may answer, whose token the agent never has.
 */
export const mayAnswerAgent = (request: Pick<Request, "headers">, { scope }: Actor): boolean =>
  isMemberRequest(request) || (scope === "owner" && !getArtifactsPort());
