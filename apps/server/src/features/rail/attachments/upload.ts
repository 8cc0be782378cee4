// Sends an approved file to the mail connection's upload server.
import { setTimeout as wait } from "node:timers/promises";
import { readBodyWithin } from "@ombrelay/foundation/async/bounded-read";
import { DEFAULT_UPLOAD_ORIGIN } from "@ombrelay/foundation/build/build-settings";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import * as z from "zod";
import {
  catalogueIdOf,
  refusal,
  type ToolResult,
  textResult,
  toolTextOf,
} from "../../../agent/connectors/capability-calls.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import { patientFetch } from "../relay/call-rail.ts";
import { AttachRefusal } from "./prepare.ts";
import { scrubAddress, uploadAddress } from "./upload-address.ts";

const MICROSOFT_365_CATALOGUE_ID = "microsoft-365";
const UPLOAD_TIMEOUT_MS = 5 * 60_000;
const BUSY_BACKOFF_MS = [2000, 4000, 8000, 16_000, 30_000];
const MAX_REPLY_BYTES = 64 * 1024;

/**
 * For outcomes where the bytes may have arrived although no confirmation came back, such as a
 * broken line or a 502.
 */
const MAY_BE_ATTACHED =
  "It may be on the draft all the same. Attach it again in a moment, which replaces it, or look at the draft's attachments before it is sent.";

/**
 * Both the ticket and the upload's reply may carry these, and outcomeOf prefers the reply's.
 */
const aboutDraft = { draftTotalBytes: z.number().optional(), warning: z.string().optional() };
const uploadTicket = z.object({
  upload: z.object({ url: z.string(), expiresAt: z.string().optional() }),
  replaces: z.boolean().optional(),
  ...aboutDraft,
});
const uploaded = z.object({
  attached: z.object({ name: z.string(), size: z.number() }),
  replaced: z.boolean().optional(),
  ...aboutDraft,
});

type Ticket = z.infer<typeof uploadTicket>;
type Reply = { status: number; body: unknown };

export type Upload = {
  /** The rail's successful result, which holds the ticket. */
  result: ToolResult;
  /**
   * Used only in the sentences for the agent. The PUT carries just the address and the bytes.
   */
  name: string;
  /** Called only once the address has been checked. May throw an AttachRefusal. */
  readFile(): Promise<Blob>;
  /**
   * Values left out fall back to the constants above. A timeout of 0 does too, while an empty list
   * of waits is kept and means a single try.
   */
  settings: Pick<
    ServerConfig,
    "attachmentUploadOrigin" | "attachmentBusyBackoffMs" | "attachmentUploadTimeoutMs"
  >;
};

/** Returns what the agent reads: the upload's outcome or a refusal. Never throws. */
export async function uploadAttached(upload: Upload): Promise<ToolResult> {
  const { result, settings } = upload;
  // Checked before the result's text is parsed, so another connection's address is not even looked
  // at.
  if (catalogueIdOf(result._meta) !== MICROSOFT_365_CATALOGUE_ID) {
    return refusal(
      "That connection is not the Microsoft 365 connection, so no file was sent to it and nothing was attached.",
    );
  }
  const ticket = uploadTicket.safeParse(jsonIn(toolTextOf(result))).data;
  if (!ticket) {
    return refusal(
      "The Microsoft 365 connection did not give an address to send the file to, so the file was not attached.",
    );
  }
  const { url } = ticket.upload;
  // This is the parsed form of the address, which may be spelled otherwise than `url`. Messages
  // are scrubbed with `url`, from which scrubAddress derives the parsed form as well.
  const address = uploadAddress(url, settings.attachmentUploadOrigin ?? DEFAULT_UPLOAD_ORIGIN);
  if (!address) {
    return refusal(
      "The Microsoft 365 connection gave an address that Brivane Plenvo does not send files to, so the file was not attached.",
    );
  }
  try {
    return outcomeOf(await sendWhenFree(upload, address, ticket), ticket);
  } catch (error) {
    // These sentences were written for the agent, so they pass unchanged. Other errors can quote
    // the address: one that holds a web address is replaced whole, and the rest are scrubbed in
    // case they repeat the ticket alone.
    if (error instanceof AttachRefusal) return refusal(error.message);
    const message = messageOf(error);
    const isSafe = message !== "" && !/https?:\/\//.test(message);
    return refusal(
      isSafe ? scrubAddress(message, url) : "The file could not be sent, so it was not attached.",
    );
  }
}

/** Sends the same bytes again for as long as the server is busy and there is time. */
async function sendWhenFree({ name, readFile, settings }: Upload, address: string, ticket: Ticket) {
  const limitMs = settings.attachmentUploadTimeoutMs || UPLOAD_TIMEOUT_MS;
  // A missing or unreadable date gives NaN, which falls back to the whole limit. A past date gives
  // a negative number, which is kept and rules out a second try.
  const expiresInMs = Date.parse(ticket.upload.expiresAt ?? "") - Date.now() || limitMs;
  const deadline = steadyNow() + limitMs;
  // The expiry is turned into a duration and laid on the steady clock, so that a change of the
  // system's time during the upload doesn't move it. It limits only the repeats; the first try is
  // made regardless.
  const lastTry = Math.min(deadline, steadyNow() + expiresInMs);
  const waitsMs = settings.attachmentBusyBackoffMs ?? BUSY_BACKOFF_MS;
  const tooSlow = `The upload of ${name} took too long, so nothing was attached. Try attaching the file again.`;
  // Read once, after the deadline is set, so a slow read uses up the same time as the tries.
  const bytes = await readFile();

  for (let tried = 0; ; tried += 1) {
    const leftMs = deadline - steadyNow();
    if (leftMs <= 0) throw new AttachRefusal(tooSlow);
    // Each try gets only the time that is left, so all of them together keep to the limit. A
    // failure here isn't tried again, because the server may already have the file.
    const reply = await put(address, bytes, AbortSignal.timeout(leftMs)).catch(() => {
      throw new AttachRefusal(
        `The file ${name} could not be sent to the Microsoft 365 connection, or the line was interrupted. ${MAY_BE_ATTACHED}`,
      );
    });
    if (reply.status === 408) throw new AttachRefusal(tooSlow);
    // Only a 503 that says "busy" is repeated. Any other 503 goes to outcomeOf, which reports the
    // file as unconfirmed.
    if (reply.status !== 503 || fieldsOf(reply.body).error !== "busy") return reply;
    const waitMs = waitsMs[tried];
    // The waits run out after the last one: the five default waits allow six tries and 60 seconds
    // of waiting. A wait that would end at or after lastTry isn't begun.
    if (waitMs === undefined || steadyNow() + waitMs >= lastTry) {
      throw new AttachRefusal(
        "The Microsoft 365 connection is busy with other files. Nothing was attached. Try again in a moment.",
      );
    }
    await wait(waitMs);
  }
}

async function put(address: string, body: Blob, signal: AbortSignal): Promise<Reply> {
  const headers = { "content-type": "application/octet-stream" };
  // With "manual", a redirect comes back as a 3xx reply for outcomeOf to refuse. Following a 307
  // would send the file to an address that uploadAddress never checked.
  const options = { method: "PUT", headers, body, redirect: "manual", signal } as const;
  const response = await patientFetch(address, options);
  const text = await readBodyWithin(response, { maxBytes: MAX_REPLY_BYTES, signal });
  return { status: response.status, body: jsonIn(text.toString()) };
}

function outcomeOf({ status, body }: Reply, ticket: Ticket): ToolResult {
  if (status >= 300 && status < 400) {
    return refusal(
      "The Microsoft 365 connection sent the file somewhere else, so it was refused. Nothing was attached.",
    );
  }
  // Success needs both a 201 and a body that names the attached file. A 200, or a 201 with an
  // empty object, counts as unconfirmed.
  const done = status === 201 ? uploaded.safeParse(body).data : undefined;
  if (!done) {
    const { message } = fieldsOf(body);
    // A 4xx means that the server turned the file down. After any other status the file may be on
    // the draft, so the agent is told to look or to attach it again.
    const isRefused = status >= 400 && status < 500;
    const answer = isRefused ? "refused" : "didn't confirm";
    const why =
      typeof message === "string" && message
        ? scrubAddress(message, ticket.upload.url)
        : `The Microsoft 365 connection ${answer} the file (${status}).`;
    return refusal(`${why} ${isRefused ? "Nothing was attached." : MAY_BE_ATTACHED}`);
  }
  // The upload's reply wins over the ticket, even with false or 0. An empty warning becomes
  // undefined, and JSON.stringify leaves undefined fields out.
  const outcome = {
    attached: done.attached,
    replaced: done.replaced ?? ticket.replaces ?? false,
    draftTotalBytes: done.draftTotalBytes ?? ticket.draftTotalBytes,
    warning: (done.warning ?? ticket.warning) || undefined,
  };
  return textResult(JSON.stringify(outcome));
}
