/*
 * Checks how a failed start is put into words and how its outcome is kept. The first two groups
 * give describeStartFailure an Error with extra fields and compare the kind, the error and the
 * detail. The last drives one bootstrap through a failed boot and a retry, and records the order
 * of the calls it makes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { StartupSuccess } from "@ombrelay/types/desktop/runtime";
import {
  createRuntimeBootstrap,
  describeStartFailure,
  engineGaveUpFailure,
} from "./startup-outcome.ts";

const isolation = { name: "EngineIsolationError" };
const start = { name: "ManagedOpencodeStartError", kind: "exited" };

// A row holds the error's extra fields, the expected kind and, where it is more than the message,
// the expected detail. An exit outranks a missing answer when both are set. The path
// /home/me/sitemap only begins like the project folder /home/me/site and doesn't lie in it, so its
// kind stays unknown.
for (const [fields, kind, detail = "It failed"] of [
  [{ ...isolation, exited: true, unanswered: true }, "engine_exited"],
  [{ ...isolation, unanswered: true }, "engine_timeout"],
  [{ ...isolation, code: "EADDRINUSE" }, "engine_not_isolated"],
  [{ ...start, output: "failed" }, "engine_exited"],
  [{ ...start, output: "EADDRINUSE" }, "port_in_use", "It failed\nEADDRINUSE"],
  [{ ...start, output: "bad token=abc" }, "engine_exited", "It failed\nbad token=[redacted]"],
  [{ code: "ELOOP", path: "/home/me/site/x" }, "folder"],
  [{ code: "ELOOP", path: "/home/me/sitemap" }, "unknown"],
  [{ kind: "timeout" }, "unknown"],
  [{ details: { path: "/a.json", error: "Bad" } }, "unknown", "It failed\n/a.json: Bad"],
] as const) {
  test(`an error with ${JSON.stringify(fields)} is a failure of the kind ${kind}`, () => {
    const failure = describeStartFailure(Object.assign(new Error("It failed"), fields), [
      "/home/me/site",
    ]);
    assert.deepEqual(failure, { error: "It failed", kind, detail });
  });
}

test("what the member can mend is said first, and isn't blamed on the engine", () => {
  const full = /^The disk is full\./;
  const refused = { code: "EACCES", path: "/etc/new" };
  for (const [fields, says] of [
    [{ code: "ENOSPC" }, full],
    [{ ...start, output: "database or disk is full" }, full],
    [{ ...start, cause: refused }, /\/etc/],
  ] as const) {
    const failure = describeStartFailure(Object.assign(new Error("It failed"), fields));
    // Advice for the member sets the kind to unknown, even for the rows whose name and kind would
    // give engine_exited.
    assert.equal(failure.kind, "unknown");
    assert.match(failure.error, says);
    assert.ok(failure.detail.startsWith(`${failure.error}\nIt failed`));
  }
});

test("one boot serves every window, and a retry waits for it, stops it and boots again", async () => {
  const steps: string[] = [];
  const success = { ok: true } as StartupSuccess;
  const first = Promise.withResolvers<StartupSuccess>();
  // The first boot stays pending until the test rejects it, so both retry calls and the fail below
  // arrive while it runs.
  const boots = [first.promise, Promise.resolve(success)];
  const bootstrap = createRuntimeBootstrap({
    boot() {
      steps.push("boot");
      return boots.shift()!;
    },
    async stop() {
      steps.push("stop");
      throw new Error("stuck");
    },
    reset: () => steps.push("reset"),
    warn: (_line, error) => steps.push(`log ${error}`),
    report(_, { trigger }) {
      steps.push(`report ${trigger}`);
      throw new Error("no telemetry");
    },
  });
  const started = bootstrap.ensure();
  assert.equal(bootstrap.ensure(), started);
  const retried = bootstrap.retry();
  assert.equal(bootstrap.retry(), retried);
  const gaveUp = engineGaveUpFailure("crashed");
  // The retry already holds the outcome, so a report about the old engine is dropped.
  assert.equal(bootstrap.fail(gaveUp), null);

  first.reject("a text");
  assert.deepEqual(await started, {
    ok: false,
    error: "a text",
    detail: "a text",
    kind: "unknown",
  });
  assert.deepEqual([await retried, await bootstrap.ensure()], [success, success]);
  // The reset comes before the first failure is logged, because retry calls it at once and only
  // then waits for the old attempt. The throwing stop and report change neither outcome.
  const firstAttempt = ["boot", "reset", "log a text", "report start"];
  assert.deepEqual(steps, [...firstAttempt, "stop", "log Error: stuck", "boot", "report retry"]);
  // With no retry under way, fail replaces even a kept success.
  assert.deepEqual([bootstrap.fail(gaveUp), await bootstrap.ensure()], [gaveUp, gaveUp]);
});
