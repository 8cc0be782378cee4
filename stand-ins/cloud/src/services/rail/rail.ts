/** The capability rail: the organisation's MCP server, with the calls that mint and approve. */
import type { Members } from "../../members.ts";
import { platformService } from "../../platform.ts";
import { jsonBodyOf, Refusal, type Service } from "../../service.ts";
import { errorResult, type ToolResult, textResult } from "./capability.ts";
import { type Caller, createGrants, type Unattended } from "./grants.ts";
import { createMail } from "./mail.ts";
import { listFolder } from "./skill-files.ts";
import { createSkills, SKILL_INDEX_URI } from "./skills.ts";
import { createTickets } from "./tickets.ts";

/**
 * Offers the tools of the tickets, the mail and the skills behind one JSON-RPC endpoint. The
 * platform calls mint a rail token and record approvals; the MCP call checks that token and hands
 * its caller through resultOf to search or execute. Both sides share one grants object, which is
 * how an approval given through the API lets a later call pass. The returned state exposes the
 * live runs and drafts and can replace the skills.
 */
const RESOURCE_PATH = "/api/vantor/mcp";
export const RAIL_PATH = `${RESOURCE_PATH}/agent`;
const LONGEST_TOKEN_SECONDS = 900;

const tool = (name: string, description: string, properties: object, required: string) => ({
  name,
  description,
  inputSchema: { type: "object", properties, required: [required] },
});

const TOOLS = [
  tool(
    "search_capabilities",
    "Finds the organisation's capabilities by keywords.",
    { query: { type: "string" } },
    "query",
  ),
  tool(
    "execute_capability",
    "Runs a capability by its exact name.",
    { name: { type: "string" }, body: { type: "object" } },
    "name",
  ),
];

type Fields = Record<string, unknown>;
type Needs = { origin: string; members: Members; tokenSeconds: number };

/**
 * The list may name a capability alone or with its connection: "tickets.create" and
 * "tickets.create#connection:tickets" both allow that tool. With allowEverything the list isn't
 * looked at.
 */
const allows = ({ allowEverything, capabilities }: Unattended, name: string, connection: string) =>
  allowEverything ||
  [name, `${name}#connection:${connection}`].some((one) => capabilities.includes(one));

export function createRail({ origin, members, tokenSeconds }: Needs) {
  // Caps the lifetime: 3600 seconds become 900, while 60 stay 60.
  const grants = createGrants(members, Math.min(tokenSeconds, LONGEST_TOKEN_SECONDS));
  const mail = createMail(origin);
  const skills = createSkills();
  const connections = [...createTickets(), ...mail.capabilities];
  // Built anew for each search or run, because setSkills can replace the skills at any time. The
  // connections are made once, since they hold their own tickets and drafts.
  const capabilities = () => [...connections, ...skills.capabilities()];
  const runs: { name: string; body: Fields; unattended?: Unattended }[] = [];

  function search(query: string): ToolResult {
    // One matching word is enough, and it may match inside the name or the description. An empty
    // query splits into one empty word, which every line contains, so it lists everything.
    const words = query.toLowerCase().split(/\s+/);
    const lines = capabilities()
      .map(({ name, description }) => `${name}: ${description}`)
      .filter((line) => words.some((word) => line.toLowerCase().includes(word)));
    return textResult(lines.join("\n") || "No capability fits these words.");
  }

  function execute(name: string, body: Fields, caller: Caller): ToolResult {
    const capability = capabilities().find((one) => one.name === name);
    if (!capability) return errorResult({ error: "unknown_capability", name });
    const { unattended } = caller;
    // "microsoft-365.send_draft" gives "microsoft-365". A skill's name may have no dot, but skills
    // only read, so the value isn't used for them.
    const connection = name.slice(0, name.lastIndexOf("."));
    const locked = capability.effect === "sends";
    // Nobody approves a scheduled run's calls, and nothing lets it send to other people.
    const isAllowed = () =>
      unattended
        ? !locked && allows(unattended, name, connection)
        : grants.takeApproval(caller, name, body);
    // The check is a function because takeApproval uses up what it finds; a reading call must not
    // spend an approval. An approval fits only the same member, organisation, name and body, and
    // only once, so repeating a call needs a new one. An unattended caller never gets as far as
    // takeApproval.
    if (capability.effect !== "reads" && !isAllowed()) {
      return errorResult({ error: "needs_approval", connection, locked });
    }
    // Recorded before the run, so a call whose tool answers with an error is listed too, but one
    // that was refused is not.
    runs.push({ name, body, ...(unattended && { unattended }) });
    return capability.run(body, caller);
  }

  /** Undefined for a request that the rail doesn't know. */
  function resultOf(method: unknown, params: Fields, caller: Caller) {
    const given = (params["arguments"] ?? {}) as Fields;
    // Tools and methods share one switch: a "tools/call" is sorted by its tool's name, anything
    // else by the method. What matches no case falls out as undefined.
    switch (method === "tools/call" ? params["name"] : method) {
      case "initialize":
        return {
          protocolVersion: "2025-06-18",
          serverInfo: { name: "stand-in-rail", version: "1.0.0" },
          capabilities: { tools: {}, resources: {} },
        };
      case "ping":
        return {};
      case "tools/list":
        return { tools: TOOLS };
      case "resources/read":
        if (params["uri"] !== SKILL_INDEX_URI) return undefined;
        return { contents: [{ uri: SKILL_INDEX_URI, text: JSON.stringify(skills.index()) }] };
      case "search_capabilities":
        return search(String(given["query"] ?? ""));
      case "execute_capability":
        return execute(String(given["name"]), (given["body"] ?? {}) as Fields, caller);
    }
  }

  const mcp: Service = {
    showsContent: true,
    // No reference: a client sorts a refusal by its words, and random digits could spell a status.
    errorBody: ({ code, message }) => ({ error: code, message }),
    endpoints: {
      async [`POST ${RAIL_PATH}`](request) {
        // Comes before the body is read, so a bad token is refused whatever the request holds.
        const caller = grants.check(request);
        const { id, method, params } = await jsonBodyOf(request);
        // Without an id it is a JSON-RPC notification, which gets no result. Nothing is run for
        // it, not even a tool call.
        if (id === undefined) return new Response(null, { status: 202 });
        const result = resultOf(method, (params ?? {}) as Fields, caller);
        const error = { code: -32601, message: "The rail has no such method, tool or resource." };
        // Every known method gives an object, and even the empty one for "ping" is truthy, so only
        // undefined turns into the error.
        return Response.json({ jsonrpc: "2.0", id, ...(result ? { result } : { error }) });
      },
      [`GET ${RAIL_PATH}/skill-files`](request) {
        const organization = grants.check(request).organization.id;
        const { contents, ...names } = skills.folderOf(new URL(request.url).searchParams);
        return Response.json({ organization, ...names, ...listFolder(contents) });
      },
      [`GET ${RAIL_PATH}/skill-files/bytes`](request) {
        grants.check(request);
        const query = new URL(request.url).searchParams;
        const text = skills.folderOf(query).contents[query.get("path") ?? ""];
        // Testing for a string also turns away names that objects inherit, such as "toString",
        // which would otherwise give a function.
        if (typeof text !== "string") throw new Refusal(404, "not_found", "There is no such file.");
        return new Response(text);
      },
      [`GET ${RAIL_PATH}`]() {
        throw new Refusal(405, "no_stream", "The rail sends nothing unasked.");
      },
    },
  };

  const api = platformService(members, {
    async "POST /v1/mcp/token"(request, _params, organization) {
      const { scopes, unattended } = await jsonBodyOf(request);
      // The scopes are only echoed; the token doesn't carry them.
      return Response.json({
        ...grants.mint(request, organization, unattended as Unattended | undefined),
        organizationId: organization.id,
        scopes,
        resource: `${origin}${RESOURCE_PATH}`,
      });
    },
    async "POST /v1/mcp/approvals"(request, _params, organization) {
      // A missing body becomes {} here as it does in resultOf, so an approval without a body fits
      // a call without one.
      const { capability, body = {} } = await jsonBodyOf(request);
      grants.approve({ member: members.check(request), organization }, String(capability), body);
      return Response.json({ ok: true });
    },
  });

  return {
    services: [mcp, api, mail.uploads],
    /** What tests look at and set. */
    state: {
      url: `${origin}${RAIL_PATH}`,
      uploadOrigin: origin,
      /** Every capability that ran, in order. */
      runs,
      drafts: mail.drafts,
      setSkills: skills.set,
    },
  };
}
