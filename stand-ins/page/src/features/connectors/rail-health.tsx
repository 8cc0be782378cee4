/*
 * Shows whether the agent can use the organisation's connections, and offers to check or repair
 * them. `RailHealthSection` mounts `Health` only when there is both a project and an organisation,
 * so nothing is loaded before that. `Health` then reads the state through the rail and draws one
 * row from it.
 */
import Building2 from "lucide-react/icons/building-complex";
import { useApp } from "../../app/context.ts";
import { useLoad, useProject } from "../../app/hooks.ts";
import { useStore } from "../../app/store.ts";
import { Button } from "../../ui/button.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Badge, Empty, Row, Rows, Section } from "../../ui/layout.tsx";

const TITLE = "From your organisation";

export function RailHealthSection() {
  const project = useProject();
  const organisationId = useStore(useApp().account.organisationId);
  if (project && organisationId) return <Health projectId={project.id} />;
  return (
    <Section title={TITLE}>
      <Empty icon={Building2}>Sign in and open a project to use its connections.</Empty>
    </Section>
  );
}

function Health({ projectId }: { projectId: string }) {
  const { rail } = useApp();
  // The count of renewals is part of the key, so a renewal leads to a fresh reading without a
  // click: "p1 2" becomes "p1 3".
  const key = `${projectId} ${useStore(rail.renewals)}`;
  const health = useLoad(() => rail.readHealth(projectId, { probe: true }), key);
  // Repair starts no reload here; a new reading comes with a change of `rail.renewals` or with
  // Check. The first failure alone decides the title, the advice and the badge.
  return (
    <Section
      title={TITLE}
      description="The agent reads through these connections, and asks you before it changes or sends anything."
      actions={
        <>
          <Button onClick={health.reload}>Check</Button>
          <Button onClick={rail.repair}>Repair</Button>
        </>
      }
    >
      <Loaded load={health}>
        {({ phase, checkedAt, firstFailure: failure }) => (
          <Rows>
            <Row
              icon={Building2}
              title={failure?.message ?? "The agent can use your organisation's connections."}
              description={
                failure
                  ? `${failure.recommendedAction} (${failure.code}, ${phase})`
                  : `Checked at ${new Date(checkedAt).toLocaleTimeString()}`
              }
            >
              <Badge tone={failure ? "danger" : "good"}>{failure ? "Not working" : "Ready"}</Badge>
            </Row>
          </Rows>
        )}
      </Loaded>
    </Section>
  );
}
