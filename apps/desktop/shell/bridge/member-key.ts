// The member key tells the member's own requests to the local server from the agent's, which has
// the same client token. It lives in memory only: never in a file, a log or the engine's environment.

import { newSecret } from "@ombrelay/foundation/values/secrets";
import type { MemberKeyChannels } from "@ombrelay/types/desktop/app";
import type { Handlers, RequestEvent } from "./handlers.ts";

export const createMemberKey = (): string => newSecret();

type Needs = { key: string; isFromAppPage(event: RequestEvent): boolean };

export const createMemberKeyChannels = ({
  key,
  isFromAppPage,
}: Needs): Handlers<MemberKeyChannels> => ({
  "ombrelay:published-artifact:member-key": (event) => (isFromAppPage(event) ? key : null),
});
