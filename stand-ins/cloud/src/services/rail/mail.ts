/** The mail connection: drafts, and the upload server that puts files on them. */

import { Refusal, type Service } from "../../service.ts";
import { newToken } from "../../tokens.ts";
import { type Capability, connectionResult, errorResult, type ToolResult } from "./capability.ts";

/**
 * Keeps mail drafts in memory and reaches them from two sides: capabilities for the rail, and an
 * upload service for the bytes. Attaching takes two steps. The add_attachment capability only
 * hands out an address with a ticket, and the PUT to that address puts the file on the draft. Both
 * sides share the maps of one createMail call.
 */
const CONNECTION = "microsoft-365";
const TICKET_MS = 5 * 60_000;

export type Attachment = { name: string; size: number; isInline: boolean; bytes: Uint8Array };
export type Draft = { subject: string; attachments: Attachment[]; isSent: boolean };
type Ticket = { draft: Draft; name: string; size: number; expiresAt: number };

export function createMail(origin: string) {
  const logo = { name: "logo.png", size: 2048, isInline: true, bytes: new Uint8Array(2048) };
  const drafts = new Map<string, Draft>([
    ["draft-1", { subject: "This month's report", attachments: [logo], isSent: false }],
  ]);
  const tickets = new Map<string, Ticket>();

  const result = (value: unknown) => connectionResult(CONNECTION, value);
  // Gives an unknown draft and a sent one the same error result, so a draft can't be read, changed
  // or sent again through the capabilities once it is sent.
  const withDraft = (id: unknown, use: (draft: Draft) => ToolResult) => {
    const draft = drafts.get(String(id));
    return draft && !draft.isSent ? use(draft) : errorResult("There is no such draft.");
  };

  const capabilities: Capability[] = [
    {
      name: `${CONNECTION}.create_draft`,
      description: "Begins a mail draft. Inputs: subject.",
      effect: "changes",
      run({ subject }) {
        // Counts on drafts staying in the map, even sent ones. With draft-1 there from the start,
        // the first new one is draft-2.
        const messageId = `draft-${drafts.size + 1}`;
        drafts.set(messageId, { subject: String(subject ?? ""), attachments: [], isSent: false });
        return result({ messageId });
      },
    },
    {
      name: `${CONNECTION}.read_resource`,
      description: 'Reads a mail draft. Inputs: uri, such as "mail:///messages/draft-1".',
      effect: "reads",
      run: ({ uri }) =>
        withDraft(decodeURIComponent(String(uri).replace("mail:///messages/", "")), (draft) =>
          result({ ...draft, attachments: draft.attachments.map(({ bytes, ...facts }) => facts) }),
        ),
    },
    {
      name: `${CONNECTION}.add_attachment`,
      description: "Attaches a file of this computer to a mail draft. Inputs: messageId, path.",
      effect: "changes",
      run: ({ messageId, name, size }) =>
        withDraft(messageId, (draft) => {
          const ticket = newToken();
          const expiresAt = Date.now() + TICKET_MS;
          // Holds the draft itself, so the upload needs no lookup by id. A size that isn't a
          // number becomes NaN, which no upload's length equals.
          tickets.set(ticket, { draft, name: String(name), size: Number(size), expiresAt });
          const url = `${origin}/attachment?ticket=${ticket}`;
          const upload = { url, method: "PUT", expiresAt: new Date(expiresAt).toISOString() };
          return result({ upload, name, size });
        }),
    },
    {
      name: `${CONNECTION}.send_draft`,
      description: "Sends a mail draft. Inputs: messageId.",
      effect: "sends",
      run: ({ messageId }) =>
        withDraft(messageId, (draft) => {
          draft.isSent = true;
          return result({ sent: messageId });
        }),
    },
  ];

  const uploads: Service = {
    showsContent: false,
    errorBody: ({ code, message }) => ({ error: code, message }),
    endpoints: {
      async "PUT /attachment"(request) {
        const key = new URL(request.url).searchParams.get("ticket") ?? "";
        const ticket = tickets.get(key);
        if (!ticket || ticket.expiresAt <= Date.now()) {
          throw new Refusal(403, "bad_ticket", "This upload address is used up or has expired.");
        }
        const { draft, name, size } = ticket;
        const bytes = await request.bytes();
        if (bytes.length !== size) throw new Refusal(400, "wrong_size", "That is another file.");
        // Comes after the size check, so an upload of the wrong size leaves the ticket usable
        // until it expires.
        tickets.delete(key);
        // A file of the same name is replaced whatever its case, so "Form.pdf" takes the place of
        // "form.pdf". Inline parts stay: a new "logo.png" lands beside the inline one.
        const kept = draft.attachments.filter(
          (other) => other.isInline || other.name.toLowerCase() !== name.toLowerCase(),
        );
        const replaced = kept.length < draft.attachments.length;
        draft.attachments = [...kept, { name, size, isInline: false, bytes }];
        // Inline parts count too: a 1000-byte file on draft-1 gives 3048 with the logo's 2048.
        const draftTotalBytes = draft.attachments.reduce((sum, one) => sum + one.size, 0);
        const attached = { name, size };
        return Response.json({ attached, replaced, draftTotalBytes }, { status: 201 });
      },
    },
  };

  return { capabilities, uploads, drafts };
}
