// Runs the server's checks of the agent's setup, and shows who can fix what they find.
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import { Button } from "../../ui/button.tsx";
import { Badge, Row, Rows, Section } from "../../ui/layout.tsx";

/**
 * After this time the request is aborted, and `run` rejects.
 */
const TIMEOUT_MS = 30_000;
/**
 * The keys double as the list of statuses a check can have, so a new status needs a tone here.
 * `undefined` leaves the badge without one.
 */
const TONES = { passed: "good", warning: "warning", failed: "danger", skipped: undefined } as const;

type Check = {
  id: string;
  status: keyof typeof TONES;
  message: string;
  owner: string;
  action: string;
};
/**
 * `firstFailedCheck` is null when nothing failed. The page takes it from the server and doesn't
 * derive it from `checks`.
 */
type Report = { firstFailedCheck: string | null; checks: Check[] };

export function DiagnosticsSection({ projectId }: { projectId: string }) {
  const { server, account, notices } = useApp();
  const [report, setReport] = useState<Report>();

  // The desktop's fetch refuses this computer's addresses in a release, so the page asks by itself.
  async function run() {
    // The page doesn't probe the organisation's connections itself. It reports the probe as
    // skipped, with a code that says why: "not_attempted" with an organisation, "signed_out"
    // without one.
    const code = account.organisationId.get() ? "not_attempted" : "signed_out";
    const response = await server.send(
      `POST /workspace/${encodeURIComponent(projectId)}/diagnostics/agent-context`,
      {
        organizationConnectionsProbe: { status: "skipped", code, totalCount: 0, truncated: false },
        organizationConnections: [],
      },
      AbortSignal.timeout(TIMEOUT_MS),
    );
    // An earlier report stays in view until the new answer has been read, and also when the
    // request fails.
    setReport(await response.json());
  }

  async function copy() {
    // Copies the answer as it came, including fields that the `Report` type doesn't name. The
    // notice follows only once the clipboard has taken it.
    await navigator.clipboard.writeText(JSON.stringify(report, null, 2));
    notices.tell("The report is copied.");
  }

  // Copying is offered only when there is a report. A check that passed shows just its id; the
  // others add the owner and the action, as in "some-check · for admin: Sign in again".
  return (
    <Section
      title="Diagnostics"
      description="Finds out why the agent can't reach something. The report holds no tokens, addresses or paths, so it is safe to pass on."
      actions={
        <>
          {report && <Button onClick={copy}>Copy report</Button>}
          <Button onClick={run}>Run diagnostics</Button>
        </>
      }
    >
      {report && (
        <>
          <p role="status">
            {report.firstFailedCheck
              ? `The first check that failed is ${report.firstFailedCheck}.`
              : "No check failed."}
          </p>
          <Rows>
            {report.checks.map(({ id, status, message, owner, action }) => (
              <Row
                key={id}
                title={message}
                description={status === "passed" ? id : `${id} · for ${owner}: ${action}`}
              >
                <Badge tone={TONES[status]}>{status}</Badge>
              </Row>
            ))}
          </Rows>
        </>
      )}
    </Section>
  );
}
