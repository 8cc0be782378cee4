/*
 * Runs requests through handlers built by workspaceWrite, appWrite and plainWrite, and checks
 * which steps happen, in what order and with what effect. send makes a fresh context for each
 * request, with an approval function that answers at once and records the question. The audit log
 * on disk and the variables commands and language outlive a single test, so the tests compare with
 * the state they found or reset it first.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { resolveServerConfig } from "../../start/configuration.ts";
import { ApiError, jsonResponse } from "../http/errors.ts";
import type { RouteContext, RouteHandler } from "../http/routing.ts";
import { createTokenService } from "../http/tokens.ts";
import { APP_RECORD_ID } from "../state/runtime-database.ts";
import { createWorkspaceResolver } from "../workspaces/resolve.ts";
import { type ApprovalRequest, createApprovalService } from "./approvals.ts";
import { auditLogPath, readAuditEntries } from "./audit-log.ts";
import { createReloadEventStore } from "./reload-events.ts";
import { appWrite, plainWrite, readStringField, workspaceWrite } from "./write-steps.ts";

let folder = "";
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "write-steps-"));
  process.env["OMBRELAY_MACHINE_ROOT"] = folder;
});
after(() => rm(folder, { recursive: true }));

// What a route module looks like. Here its features are two values.
let commands: string[] = [];
let language: unknown = null;

/**
 * satisfies checks the handlers but keeps the literal keys, so the tests can look one up by its
 * route without handling undefined.
 */
const handlers = {
  "POST /workspace/:id/commands": workspaceWrite(
    createWorkspaceResolver(),
    async ({ workspace, readBody }) => {
      // The body is read and checked in the plan, which runs before the approval, so a malformed
      // request is refused without asking anyone.
      const name = readStringField(await readBody(), "name");
      if (!name) throw new ApiError(400, "invalid_payload", "name is required");
      const path = join(workspace.path, `${name}.md`);
      return {
        action: "commands.upsert",
        approval: { summary: `Upsert command ${name}`, paths: [path] },
        // Whatever alters state belongs in here, because this runs only once the approval is
        // given. Code placed in the plan above would also run for a write that is then denied.
        async change() {
          commands.push(name);
          return {
            audit: { target: path, summary: `Upserted command ${name}` },
            reload: [
              { reason: "commands", trigger: { type: "command", name, action: "updated", path } },
            ],
            // Called last, after the audit entry and the reload events, so it reports the list as
            // it stands by then.
            answer: () => ({ items: commands }),
          };
        },
      };
    },
  ),
  "PUT /app/locale": appWrite(async ({ readBody }) => {
    const { locale } = await readBody();
    return {
      action: "config.locale",
      summary: "Set the app's language",
      change() {
        language = locale;
        return { locale };
      },
    };
  }),
  "DELETE /workspace/:id/commands": plainWrite(() => {
    commands = [];
    // A complete response is passed on as it is, whereas a plain object such as the locale above
    // is sent as JSON.
    return new Response(null, { status: 204 });
  }),
} satisfies Record<string, RouteHandler>;

/**
 * The route context's own fields can be given too, and they replace the defaults that send fills
 * in.
 */
type Sent = { body?: string; readOnly?: boolean; denied?: boolean } & Partial<RouteContext>;

/** A request, and what the member was asked for it. */
async function send({ body = "{}", readOnly, denied = false, ...context }: Sent) {
  const config = await resolveServerConfig({ workspaces: [join(folder, "site")], readOnly });
  const [workspace] = config.workspaces;
  assert.ok(workspace);
  const request = new Request("http://127.0.0.1/", { method: "POST", body });
  const asked: ApprovalRequest[] = [];
  // Stands in for the service's own requestApproval, so a denial needs no second party to respond
  // and no timer to run out.
  const requestApproval = async (question: ApprovalRequest) => {
    asked.push(question);
    return { allowed: !denied, id: "a1" };
  };
  // The case's own fields are spread last, so params of { id: "ws_none" } win over the real
  // workspace's id.
  return {
    workspace,
    asked,
    context: {
      request,
      url: new URL(request.url),
      params: { id: workspace.id },
      config,
      approvals: { ...createApprovalService(config.approval), requestApproval },
      reloadEvents: createReloadEventStore(),
      tokens: createTokenService(config),
      actor: { type: "remote", tokenHash: "h", scope: "collaborator" },
      ...context,
    } satisfies RouteContext,
  };
}

test("a write to a workspace is asked for, made, logged, announced and answered", async () => {
  // The spaces around the name show that it is trimmed before it reaches the path, the summaries
  // and the answer.
  const { context, workspace, asked } = await send({ body: '{"name": " review "}' });
  const answer = await handlers["POST /workspace/:id/commands"](context);
  assert.deepEqual(await answer.json(), { items: ["review"] });

  const path = join(workspace.path, "review.md");
  const told = { workspaceId: workspace.id, action: "commands.upsert", actor: context.actor };
  assert.deepEqual(asked, [{ ...told, summary: "Upsert command review", paths: [path] }]);
  const [entry] = await readAuditEntries(workspace);
  assert.ok(entry);
  const logged = { ...told, target: path, summary: "Upserted command review" };
  // Laying the expected fields over the entry must leave it unchanged, which checks them without
  // knowing the random id or the timestamp.
  assert.deepEqual({ ...entry, ...logged }, entry);
  const [event] = context.reloadEvents.list(workspace.id);
  assert.deepEqual([event?.reason, event?.trigger.path], ["commands", path]);
});

test("a change whose audit entry can't be written counts as made, and reaches the engine", async (t) => {
  // auditChange reports a failed entry through console.error, so the mock both keeps the output
  // quiet and holds the message for the check below.
  const logged = t.mock.method(console, "error", () => {});
  const { context, workspace } = await send({ body: '{"name": "review"}' });
  const log = auditLogPath(workspace.id);
  await rm(log, { force: true });
  // A folder where the log file belongs makes recordAudit fail when it opens the path for
  // appending.
  await mkdir(log, { recursive: true });
  t.after(() => rm(log, { recursive: true }));
  assert.equal((await handlers["POST /workspace/:id/commands"](context)).status, 200);
  assert.match(String(logged.mock.calls[0]?.arguments[0]), /"Upserted command review"/);
  assert.equal(context.reloadEvents.list(workspace.id).length, 1);
});

/**
 * The default actor in send is a collaborator, the scope that beginWrite demands; a viewer falls
 * short of it.
 */
const viewer = { type: "remote", tokenHash: "h", scope: "viewer" } as const;
/**
 * The body "[1]" is valid JSON but no object, so it reads as an empty one and fails for its
 * missing name, not as invalid_json. Only the last case gets as far as the approval, hence its one
 * question.
 */
const refusals: (Sent & { code: string; questions?: number })[] = [
  // Each case also breaks every later rule, which proves the order of the checks.
  { readOnly: true, actor: viewer, params: { id: "ws_none" }, body: "{", code: "read_only" },
  { actor: viewer, params: { id: "ws_none" }, body: "{", code: "forbidden" },
  { params: { id: "ws_none" }, body: "{", code: "workspace_not_found" },
  { body: "{", code: "invalid_json" },
  { body: "[1]", denied: true, code: "invalid_payload" },
  { body: '{"name": "x"}', denied: true, code: "write_denied", questions: 1 },
];
for (const { code, questions = 0, ...sent } of refusals) {
  test(`a write refused with ${code} changes nothing and has asked ${questions} questions`, async () => {
    const { context, workspace, asked } = await send(sent);
    // Earlier tests have pushed names, so the list is emptied here; if it is still empty
    // afterwards, change never ran.
    commands = [];
    // The log may already hold entries of earlier tests, so it is compared with itself rather than
    // with an empty list.
    const logged = await readAuditEntries(workspace);
    // The async wrapper turns an error thrown synchronously into a rejection as well.
    await assert.rejects(async () => handlers["POST /workspace/:id/commands"](context), { code });
    assert.equal(asked.length, questions);
    assert.deepEqual(commands, []);
    assert.deepEqual(await readAuditEntries(workspace), logged);
    assert.deepEqual(context.reloadEvents.list(workspace.id), []);
  });
}

test("a change that turns out to be none is neither logged nor announced", async () => {
  const { context, workspace } = await send({});
  const logged = await readAuditEntries(workspace);
  const handler = workspaceWrite(createWorkspaceResolver(), async () => ({
    action: "config.import",
    approval: null,
    // A response from change ends the handler before the audit and reload steps. With approval
    // null nobody is asked either, so the 409 is all that comes of the request.
    change: async () => jsonResponse({ ok: false }, 409),
  }));
  assert.equal((await handler(context)).status, 409);
  assert.deepEqual(await readAuditEntries(workspace), logged);
});

test("an app-wide setting is asked for in the app's name", async () => {
  const { context, asked } = await send({ body: '{"locale": "sv"}' });
  const answer = await handlers["PUT /app/locale"](context);
  assert.deepEqual(await answer.json(), { locale: "sv" });
  // An app-wide write has no workspace, so APP_RECORD_ID takes the place of its id and the list of
  // paths is empty.
  assert.deepEqual([language, asked[0]?.workspaceId, asked[0]?.paths], ["sv", APP_RECORD_ID, []]);
  // Denied after "sv" was stored, so finding "sv" again below proves that the second change didn't
  // run.
  const refused = await send({ body: '{"locale": "fi"}', denied: true });
  await assert.rejects(async () => handlers["PUT /app/locale"](refused.context), {
    code: "write_denied",
  });
  assert.equal(language, "sv");
});

test("a write that asks nobody is still refused to a viewer", async () => {
  const clear = handlers["DELETE /workspace/:id/commands"];
  const { context, asked } = await send({});
  assert.equal((await clear(context)).status, 204);
  assert.deepEqual(asked, []);
  // The scope check sits in beginWrite, which all three builders call, so leaving out the approval
  // doesn't leave out the check.
  await assert.rejects(async () => clear({ ...context, actor: viewer }), { code: "forbidden" });
});
