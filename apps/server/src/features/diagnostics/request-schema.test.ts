import assert from "node:assert/strict";
import { test } from "node:test";
import { organizationCheck } from "./checks/organization.ts";
import { agentContextDiagnosticsRequestSchema as schema } from "./request-schema.ts";
import { observing, SIGNED_OUT } from "./testing/requests.ts";

const withProbe = (request: typeof SIGNED_OUT, change: object) => ({
  ...request,
  organizationConnectionsProbe: { ...request.organizationConnectionsProbe, ...change },
});

test("a request that breaks a rule is refused where it does", () => {
  for (const [request, path] of [
    [{ ...SIGNED_OUT, extra: 1 }, ""],
    [withProbe(SIGNED_OUT, { totalCount: 1 }), "organizationConnectionsProbe.totalCount"],
    [withProbe(SIGNED_OUT, { status: "unavailable" }), "organizationConnectionsProbe.code"],
    [
      withProbe(observing([{}]), SIGNED_OUT.organizationConnectionsProbe),
      "organizationConnections",
    ],
    [withProbe(observing([{}]), { truncated: true }), "organizationConnectionsProbe.truncated"],
    [observing([{}, {}], 1), "organizationConnectionsProbe.totalCount"],
    [observing([{}, { id: "c0" }]), "organizationConnections.1.id"],
    [observing([{ id: "zqt_abc" }]), "organizationConnections.0.id"],
    [observing([{ name: "   " }]), "organizationConnections.0.name"],
    [observing([{ name: "😀".repeat(81) }]), "organizationConnections.0.name"],
    [observing(Array(201).fill({})), "organizationConnections"],
  ] as const) {
    assert.deepEqual(
      schema.safeParse(request).error?.issues.map((issue) => issue.path.join(".")),
      [path],
    );
  }
});

test("the organisation's check names whoever must act", () => {
  const own = { credentialMode: "per_member", connectedForMe: false } as const;
  const shared = { needsReconnect: true };
  for (const [request, found] of [
    [SIGNED_OUT, "skipped signed_out member"],
    [
      withProbe(SIGNED_OUT, { status: "unavailable", code: "list_failed" }),
      "warning organization_connections_unavailable ombrelay-client",
    ],
    [
      observing([{ connectedForMe: false }]),
      "passed organization_connections_ready ombrelay-client",
    ],
    [observing([own]), "warning organization_member_action_required member"],
    [observing([shared]), "warning organization_admin_action_required organization-admin"],
    [
      observing([own, shared]),
      "warning organization_member_and_admin_action_required member-and-organization-admin",
    ],
    [observing([own], 250), "warning organization_connections_truncated ombrelay-client"],
  ] as const) {
    const { status, code, owner } = organizationCheck(schema.parse(request));
    assert.equal(`${status} ${code} ${owner}`, found);
  }
});
