/** A member's own sign-in to an MCP connection of the organisation. Every connection id exists. */
import type { Member, Members } from "../members.ts";
import { platformService } from "../platform.ts";
import { jsonBodyOf, Refusal, type Service } from "../service.ts";
import { newToken } from "../tokens.ts";

/**
 * The address must already hold a query, `lang`, which is why the authorize page can append
 * `&nonce=` without looking for a question mark. The anchors at both ends rule out any other host,
 * path or further parameter.
 */
const RETURN_ADDRESS = /^http:\/\/127\.0\.0\.1:\d+\/mcp-connect\/[\w-]{22}\?lang=(en|sv|da|nb|fi)$/;

type Started = { member: Member; connection: string; returnTo: string };

export function createConnections({ origin, members }: { origin: string; members: Members }) {
  // Sign-ins under way, by nonce. An entry stays until its own member completes it; `connected`
  // then holds the connection's key for as long as the service lives.
  const started = new Map<string, Started>();
  const connected = new Set<string>();

  const api = platformService(members, {
    "GET /v1/mcp-connections/:id/connect/start"(request, { id }, organization) {
      const member = members.check(request);
      // The key joins member, organisation and connection, so a sign-in counts for that member in
      // that organisation only. As a JSON array, the parts cannot run into each other.
      const connection = JSON.stringify([member.sub, organization.id, id]);
      if (connected.has(connection)) return Response.json({ status: "connected" });
      const returnTo = new URL(request.url).searchParams.get("returnTo") ?? "";
      if (!RETURN_ADDRESS.test(returnTo)) {
        throw new Refusal(400, "invalid_return_to", "returnTo must be the app's own listener.");
      }
      const nonce = newToken();
      started.set(nonce, { member, connection, returnTo });
      const authorizeUrl = `${origin}/connections/authorize?state=${nonce}`;
      return Response.json({ status: "needs_auth", authorizeUrl });
    },

    async "POST /v1/mcp-connections/oauth/complete"(request) {
      const nonce = String((await jsonBodyOf(request))["nonce"]);
      const found = started.get(nonce);
      // An unknown nonce gives undefined, which equals no member, so it gets the same refusal as
      // another member's nonce. Since the entry is deleted only afterwards, a wrong caller does
      // not spend it.
      if (found?.member !== members.check(request)) throw unknownSignIn();
      started.delete(nonce);
      connected.add(found.connection);
      return Response.json({ status: "connected" });
    },
  });

  const pages: Service = {
    showsContent: false,
    errorBody: api.errorBody,
    endpoints: {
      // Nobody is asked: the member agrees at once.
      "GET /connections/authorize": (request) => {
        const nonce = new URL(request.url).searchParams.get("state") ?? "";
        const found = started.get(nonce);
        if (!found) throw unknownSignIn();
        return Response.redirect(`${found.returnTo}&nonce=${nonce}`);
      },
    },
  };

  // Nonces travel in the queries and bodies of both services, so neither shows its content,
  // whatever `platformService` sets.
  return [{ ...api, showsContent: false }, pages];
}

const unknownSignIn = () =>
  new Refusal(400, "invalid_nonce", "This sign-in is finished, or another member's.");
