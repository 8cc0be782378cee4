/** The web console: the handoff that signs a browser in, and the sessions that it opens. */
import type { Faults } from "../faults.ts";
import { MEMBERS, type Member, type Members, memberWithId, type Organization } from "../members.ts";
import { platformService } from "../platform.ts";
import { jsonBodyOf, Refusal, type Service } from "../service.ts";
import { newToken } from "../tokens.ts";
import { escapeHtml, redirect, webPage } from "../web-page.ts";

/**
 * A code made at 0 ms is still good at 60,000 ms and refused from 60,001 ms on.
 */
const CODE_LIFETIME_MS = 60_000;
const COOKIE = "console_session";
const DESTINATIONS = [
  "org-settings",
  "dashboard",
  "connector-catalogue",
  "mcp-connection",
  "artifact",
];

export type ConsoleSession = {
  member: Member;
  organization: Organization;
  destination: string;
  /** The installation that opened it. */
  instanceId: unknown;
  /** The access token that the session lives on, as a header's value. */
  authorization: string;
};

type Needs = {
  origin: string;
  members: Members;
  faults: Faults;
  lastingTokenOf(sub: string): string;
};

export function createConsole({ origin, members, faults, lastingTokenOf }: Needs) {
  // Handoffs wait here by code until they are redeemed; sessions are kept by the value of their
  // cookie. A handoff holds all that a session needs, so it can become one as it is.
  const handoffs = new Map<string, ConsoleSession & { expiresAt: number; path: string }>();
  const sessions = new Map<string, ConsoleSession>();

  /** Calls `change` for each session and unused handoff of the caller's installation. */
  const forInstallation =
    (change: (store: Map<string, ConsoleSession>, key: string, request: Request) => void) =>
    async (request: Request) => {
      const member = members.check(request);
      const { desktopInstanceId } = await jsonBodyOf(request);
      if (typeof desktopInstanceId !== "string" || !/^[\w-]{8,64}$/.test(desktopInstanceId)) {
        throw new Refusal(400, "invalid_request", "desktopInstanceId is missing or malformed.");
      }
      // Both maps are walked so that a link not yet opened is refreshed or ended too; otherwise it
      // could still open a session after the end. Deleting the current key while walking a Map is
      // well defined.
      for (const store of [handoffs, sessions]) {
        for (const [key, { member: owner, instanceId }] of store) {
          // Member and installation must both match, so two members who share an installation
          // leave each other's sessions alone. A session without an `instanceId` never matches, as
          // the id from the body is a string here.
          if (owner === member && instanceId === desktopInstanceId) change(store, key, request);
        }
      }
      // The answer is the same whether or not anything matched, so a caller can repeat the call.
      return Response.json({});
    };

  /** Opens the session of a code, which is good once. Returns its cookie and the page it is for. */
  function redeem(code: string | null) {
    const handoff = handoffs.get(code ?? "");
    // Deleted before the checks, so that a second use finds nothing and an expired code goes as
    // well.
    handoffs.delete(code ?? "");
    if (!handoff || handoff.expiresAt < Date.now()) {
      throw new Refusal(400, "invalid_code", "This link is spent or too old.");
    }
    // The same object moves from one map to the other, so a token refreshed while the code was
    // waiting is the one that the session starts with.
    return { cookie: openSession(handoff), path: handoff.path };
  }

  function openSession(session: ConsoleSession) {
    const id = newToken();
    sessions.set(id, session);
    return { "set-cookie": `${COOKIE}=${id}; Path=/; HttpOnly; SameSite=Lax` };
  }

  /** The session of a request's cookie. Refuses one that has ended, or whose token has. */
  function sessionOf(request: Request) {
    const id = new RegExp(`\\b${COOKIE}=([\\w-]+)`).exec(request.headers.get("cookie") ?? "")?.[1];
    const session = sessions.get(id ?? "");
    // While the "sessions-ended" setting is on, every session is refused but none is deleted, so
    // they work again once it is off.
    if (!session || faults.settings()["sessions-ended"]) {
      throw new Refusal(401, "signed_out", "Open the console from the app.");
    }
    // The browser sends only its cookie, so a bare request is built around the stored token to put
    // it through the same member check as an API call. This runs on every use, which is why a
    // session needs its token refreshed to outlast it.
    members.check(new Request(origin, { headers: { authorization: session.authorization } }));
    return session;
  }

  const api = platformService(
    members,
    {
      async "POST /v1/console/handoff"(request, _params, organization) {
        const { destination, desktopInstanceId, artifactId } = await jsonBodyOf(request);
        // Checked before a code is made, so a refused request leaves no handoff behind.
        if (typeof destination !== "string" || !DESTINATIONS.includes(destination)) {
          throw new Refusal(400, "invalid_destination", "The console has no such page.");
        }
        const code = newToken();
        // Only "artifact" has a path of its own: the artifact id `x y` gives `/a/x%20y`, encoded
        // so that it stays one segment. The other destinations share `/console`, which reads the
        // destination from the session.
        handoffs.set(code, {
          member: members.check(request),
          organization,
          destination,
          instanceId: desktopInstanceId,
          authorization: request.headers.get("authorization")!,
          path:
            destination === "artifact"
              ? `/a/${encodeURIComponent(String(artifactId))}`
              : "/console",
          expiresAt: Date.now() + CODE_LIFETIME_MS,
        });
        return Response.json({ url: `${origin}/auth/handoff?code=${code}` });
      },
    },
    {
      "POST /v1/console/sessions/refresh": forInstallation((store, key, { headers }) => {
        // Changes the stored object in place, so the cookie or code that leads to it stays the
        // same.
        store.get(key)!.authorization = headers.get("authorization")!;
      }),
      "POST /v1/console/sessions/end": forInstallation((store, key) => store.delete(key)),
    },
  );

  const pages: Service = {
    showsContent: false,
    errorBody: api.errorBody,
    endpoints: {
      "GET /auth/handoff": (request) => {
        const { cookie, path } = redeem(new URL(request.url).searchParams.get("code"));
        return redirect(path, cookie);
      },
      "GET /auth": (request) => signInPage(new URL(request.url).search),
      "GET /auth/as/:sub/:organizationId": (request, { sub = "", organizationId }) => {
        const member = memberWithId(sub);
        // The organisation is looked up among the member's own, so the path cannot open a session
        // for one they don't belong to.
        const organization = member.organizations.find(({ id }) => id === organizationId);
        if (!organization) throw new Refusal(403, "not_a_member", "You don't belong to it.");
        // Written as a header's value, like the one a handoff stores, so that `sessionOf` can
        // check both kinds in the same way.
        const authorization = `Bearer ${lastingTokenOf(sub)}`;
        const session = { member, organization, authorization, destination: "dashboard" };
        const next = new URL(request.url).searchParams.get("next");
        // No installation opened this session, so the refresh and end calls of the app pass it by.
        const cookie = openSession({ ...session, instanceId: undefined });
        // Only a `next` that starts with `/a/` is followed; a missing one or any other value leads
        // to the console page.
        return redirect(next?.startsWith("/a/") ? next : "/console", cookie);
      },
      "POST /auth/handoff/redeem": async (request) =>
        Response.json(
          {},
          { headers: redeem(new URLSearchParams(await request.text()).get("code")).cookie },
        ),
      "GET /console": (request) => {
        const { member, organization, destination } = sessionOf(request);
        return webPage(`Console of ${organization.name}`, [
          `Signed in as ${member.name}.`,
          `Page: ${destination}`,
        ]);
      },
    },
  };

  // `sessionOf` goes out beside the services because the sessions it reads live only in this
  // closure.
  return { services: [api, pages], sessionOf };
}

/** For a link that is opened in a browser without a session. This cloud asks for no password. */
function signInPage(query: string) {
  // One link for each pair of member and organisation, so a member of two gets two links. The
  // query is carried along, so that `next` is still there after the choice.
  const links = MEMBERS.flatMap(({ sub, name, organizations }) =>
    organizations.map(
      (organization) =>
        `<p><a href="/auth/as/${sub}/${organization.id}${escapeHtml(query)}">${name} in ${organization.name}</a>`,
    ),
  );
  const headers = { "content-type": "text/html; charset=utf-8" };
  return new Response(`<!doctype html><title>Sign in</title><h1>Sign in as</h1>${links.join("")}`, {
    headers,
  });
}
