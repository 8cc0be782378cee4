import { randomBytes } from "node:crypto";

let last = 0;

/** An id that sorts by the moment it was made, also among those of one millisecond. */
export function newId(kind: "ses" | "msg" | "prt" | "call" | "per" | "que") {
  last = Math.max(last + 1, Date.now() * 1024);
  return `${kind}_${last.toString(36).padStart(11, "0")}${randomBytes(6).toString("hex")}`;
}
