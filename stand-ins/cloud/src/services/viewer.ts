/** The console's viewer: a published page in a sandboxed frame, and its records. */
import { isUtf8 } from "node:buffer";
import { spliceSdk } from "@ombrelay/page-library/splice-sdk";
import type { PageRecord } from "../artifacts/records.ts";
import type { Artifact, ArtifactStore, Caller } from "../artifacts/store.ts";
import { contentPolicy, viewerPage } from "../artifacts/viewer-page.ts";
import type { Member } from "../members.ts";
import { type Endpoint, type JsonObject, jsonBodyOf, Refusal, type Service } from "../service.ts";
import { newToken } from "../tokens.ts";
import { redirect, webPage } from "../web-page.ts";
import { FOR_SANDBOXED_PAGES } from "./page-library.ts";

/**
 * sessionOf reads the visitor from a request. The viewer counts on a Refusal with status 401 to
 * send the visitor to the sign-in.
 */
type Needs = { origin: string; store: ArtifactStore; sessionOf(request: Request): Caller };

export function createViewer({ origin, store, sessionOf }: Needs): Service[] {
  // A sandboxed page sends no cookie when it loads its files. So their address holds a ticket, which
  // stands for the cookie, for this artifact's files alone.
  const tickets = new Map<string, { id: string; cookie: string }>();

  const viewer: Endpoint = (request, { id = "" }) => {
    const { pathname, search, searchParams } = new URL(request.url);
    try {
      const isEmbedded = searchParams.get("embed") === "app";
      return viewerPage(store.open(sessionOf(request), id), { origin, isEmbedded });
    } catch (error) {
      // Refusals become a page that a person can read; another error is a fault of the program and
      // goes on up.
      if (!(error instanceof Refusal)) throw error;
      const { status, message } = error;
      // Encoded as a whole, so that the query of the page stays part of `next`: "/a/x1?embed=app"
      // becomes "%2Fa%2Fx1%3Fembed%3Dapp".
      if (status === 401) return redirect(`/auth?next=${encodeURIComponent(pathname + search)}`);
      return webPage("This page can't be shown", [message], { status });
    }
  };

  const content: Endpoint = (request, { id = "" }) => {
    // Opens the artifact first, so that no ticket is made for a visitor whom the store refuses.
    const { entry } = store.open(sessionOf(request), id);
    const ticket = newToken();
    // Holds the cookie and not the session found by it, because `file` works out the session anew
    // for each request.
    tickets.set(ticket, { id, cookie: request.headers.get("cookie") ?? "" });
    // Encodes the parts between the slashes and leaves the slashes: "my docs/start.html" becomes
    // "my%20docs/start.html". Relative links in the page then stay below the ticket.
    return redirect(`/a/${id}/content/${ticket}/${entry.replace(/[^/]+/g, encodeURIComponent)}`);
  };

  const file: Endpoint = (_request, { id = "", ticket = "", path = "" }) => {
    const held = tickets.get(ticket);
    // An unknown ticket, or one made for another artifact, counts as having no cookie.
    const headers = { cookie: held?.id === id ? held.cookie : "" };
    // Builds a request with the held cookie, so that a file passes the same sessionOf and
    // store.open as the page around it.
    const { files } = store.open(sessionOf(new Request(origin, { headers })), id);
    // Adds the index page to an empty path or one that ends in a slash: "" becomes "index.html"
    // and "docs/" becomes "docs/index.html", while "a.css" stays as it is.
    const found = files.get(path.replace(/(?<=^|\/)$/, "index.html"));
    if (!found) throw new Refusal(404, "not_found", "The artifact has no such file.");
    const { contentType, bytes } = found;
    // latin1 maps each byte to one character and back, so a page in another encoding survives the
    // splicing. Read as UTF-8, its odd bytes would be replaced for good.
    const encoding = isUtf8(bytes) ? "utf8" : "latin1";
    const isPage = contentType === "text/html";
    const body = isPage ? Buffer.from(spliceSdk(bytes.toString(encoding)), encoding) : bytes;
    // Named just for text that is valid UTF-8. For other text the header gives no charset, since a
    // wrong one would override what the page itself declares.
    const charset = contentType.startsWith("text/") && encoding === "utf8" ? "; charset=utf-8" : "";
    return new Response(body, {
      headers: {
        ...FOR_SANDBOXED_PAGES,
        "content-type": contentType + charset,
        "content-security-policy": contentPolicy(origin, `/a/${id}/content/${ticket}/`),
        "referrer-policy": "no-referrer",
      },
    });
  };

  const records: Endpoint = async (request, { id = "" }) => {
    const session = sessionOf(request);
    const artifact = store.open(session, id);
    const call = await jsonBodyOf(request);
    // "me" reads no records, so it works even where page data is off.
    if (call.operation !== "me" && !store.settings().mayKeepData) {
      throw new Refusal(403, "data_disabled", "Page data is off in this organisation.");
    }
    return Response.json({ result: perform(call, artifact, session.member) });
  };

  const common = {
    showsContent: false,
    errorBody: ({ code, message }: Refusal) => ({ error: code, message }),
  };
  // Two services, because a sandboxed frame may have an opaque origin: its files must be open to
  // any origin, while the routes that read the visitor's own cookie aren't marked so.
  return [
    {
      ...common,
      isOpenToAnyOrigin: true,
      endpoints: { "GET /a/:id/content/:ticket/:path(.*)": file },
    },
    {
      ...common,
      endpoints: {
        "GET /a/:id/content": content,
        "GET /a/:id{/:name}?": viewer,
        "POST /a/:id/records": records,
      },
    },
  ];
}

/** One call of the page's `brivane.data`, as the visitor. */
function perform(call: JsonObject, { records, owner }: Artifact, member: Member) {
  const name = typeof call.collection === "string" ? call.collection : "";
  // A missing key stays undefined, so that `add` can be called without one; a key of 5 becomes
  // "5".
  const key = call.key === undefined ? undefined : String(call.key);
  const personOf = ({ sub, name }: Member) => ({ id: sub, name });
  // Replaces the member with an id and a name, so that its other fields, such as organizations,
  // don't reach the page. `mine` compares objects, not ids, so records must hold the same Member
  // object that the session gives.
  const shown = (record: PageRecord) => ({
    ...record,
    createdBy: personOf(record.createdBy),
    mine: record.createdBy === member,
  });
  switch (call.operation) {
    case "me":
      // Compares objects as well: a copy of the owner with the same `sub` would not count as the
      // owner.
      return { ...personOf(member), isOwner: member === owner };
    case "list":
      return records.list(member, name).map(shown);
    case "add":
      return shown(records.add(member, name, call.data, key));
    case "change":
      return shown(records.change(member, name, key ?? "", call.data));
    case "remove":
      return records.remove(member, name, key ?? "");
    default:
      throw new Refusal(400, "invalid_request", "The viewer knows no such operation.");
  }
}
