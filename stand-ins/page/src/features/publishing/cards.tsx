// The agent's publishing in a chat: what became of a call, and its questions.
import type { ArtifactApproval, PublishResult } from "@ombrelay/types/artifacts";
import { shownName } from "@ombrelay/types/shown-text";
import Globe from "lucide-react/icons/globe";
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import type { PermissionCardProps, ToolCardProps } from "../../app/feature.ts";
import type { PermissionReply } from "../../clients/engine-types.ts";
import { Badge, Card } from "../../ui/layout.tsx";
import { PermissionCard } from "../../ui/permission-card.tsx";
import { OpenArtifact, Withdraw } from "./artifact-actions.tsx";
import { toolFailureWords } from "./failure-words.ts";

/**
 * The error is looked at first, and the output only if there is none, since a call can also report
 * its failure at the end of its output. A text without a known code draws nothing.
 */
export function FailureLine({ part: { state } }: ToolCardProps) {
  const words = toolFailureWords(state.error ?? state.output);
  return words && <p className="soft small">{words}</p>;
}

export function PublishedCard({ part: { state } }: ToolCardProps) {
  // Switched by Withdraw once the server has agreed. It replaces both buttons, so a withdrawn page
  // can't be opened or withdrawn again from this card.
  const [isWithdrawn, setWithdrawn] = useState(false);
  // Present only if the tool's metadata carries a publish result. The cast checks nothing at run
  // time, so without this entry the card draws nothing.
  const artifact = state.metadata?.["artifact"] as PublishResult | undefined;
  if (!artifact) return null;
  const { id, title, link, version, skippedCount } = artifact;
  const actions = isWithdrawn ? (
    <Badge>Withdrawn</Badge>
  ) : (
    <>
      <Withdraw id={id} onDone={() => setWithdrawn(true)} />
      <OpenArtifact id={id} name={title} />
    </>
  );
  return (
    <Card title={title} icon={Globe} actions={actions}>
      <p className="soft small">
        Version {version} at {link}
        {skippedCount && `, with ${skippedCount} left out`}
      </p>
    </Card>
  );
}

/**
 * The shape that this card expects in the request's metadata. Title and path may be absent, so
 * each use below has a fallback or is left out.
 */
type Asked = { approval: ArtifactApproval; title?: string; path?: string };

/**
 * Serves two questions. An approval whose permission is "publish" asks about sending a page out;
 * any other is put as a withdrawal that deletes records.
 */
export function ApprovalCard({ request, reply }: PermissionCardProps) {
  const { server } = useApp();
  const { approval, title, path } = request.metadata as Asked;

  // A rejection records nothing and goes straight to the engine. If recording an approval fails,
  // the error leaves this function before the reply, so the engine never hears of a consent that
  // the server doesn't hold.
  async function answer(choice: PermissionReply) {
    // The tool goes on the moment the engine has the reply, and must find the approval recorded.
    if (choice !== "reject") await server.ask("POST /app/artifacts/approvals", approval);
    await reply(choice);
  }

  if (approval.permission === "publish") {
    return (
      <PermissionCard title={`Publish ${title ? `“${title}”` : "this page"}?`} reply={answer}>
        <pre className="code">{shownName(approval.path)}</pre>
        <p className="soft small">It will leave this computer, for your organisation's cloud.</p>
      </PermissionCard>
    );
  }
  // Names the page by its path where the metadata has one, and otherwise by the approval's id, so
  // the member always sees what the question is about.
  return (
    <PermissionCard title="Withdraw this page and delete its records?" reply={answer}>
      {title && <p>{shownName(title)}</p>}
      <pre className="code">{shownName(path ?? approval.id)}</pre>
      <p className="soft small">
        Other people may have saved something in it. This can't be undone.
      </p>
    </PermissionCard>
  );
}
