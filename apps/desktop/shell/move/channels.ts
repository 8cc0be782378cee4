/*
 * Connects the move's channels to their handlers. Three are the move's own functions, passed on
 * unbound, while the chats notice is taken from the owner's chats file at each call.
 */
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import type { MoveChannels } from "@ombrelay/types/desktop/move";
import type { Handlers } from "../bridge/handlers.ts";
import type { Move } from "./move.ts";
import { takeChatsNotice } from "./records.ts";

export const createMoveChannels = (move: Move, roots: Roots): Handlers<MoveChannels, unknown> => ({
  "ombrelay:move:run-again": move.runAgain,
  "ombrelay:move:chats-notice": () => takeChatsNotice(roots.owner.chatsFile),
  "ombrelay:move:copy-notice": move.copyNotice,
  "ombrelay:move:copied-locale": move.copiedLocale,
});
