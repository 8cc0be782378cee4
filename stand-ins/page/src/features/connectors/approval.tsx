// The question before a capability changes something in a connection, or sends something to others.
import {
  type AttachFacts,
  type CapabilityQuestion,
  type DraftSize,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
  type SendFacts,
} from "@ombrelay/types/capabilities";
import { shownName, shownText } from "@ombrelay/types/shown-text";
import { useApp } from "../../app/context.ts";
import type { PermissionCardProps } from "../../app/feature.ts";
import type { PermissionReply } from "../../clients/engine-types.ts";
import { unwrap } from "../../clients/failure.ts";
import { PermissionCard } from "../../ui/permission-card.tsx";

/**
 * Shows the whole body of the call, since that same body is what the approval is recorded for.
 */
export function CapabilityApproval({ request, reply }: PermissionCardProps) {
  const { vantor } = useApp().bridge;
  // The cast checks nothing. It relies on this card being registered only for the two capability
  // permissions.
  const { capability, body, attachFacts, sendFacts } = request.metadata as CapabilityQuestion;

  // The engine calls the rail again as soon as it has the reply, so the cloud must know first.
  async function recordAndReply(given: PermissionReply) {
    // A rejection needs no record and goes straight to the engine. If recording rejects, the reply
    // isn't sent and the engine isn't told to go on.
    if (given !== "reject") unwrap(await vantor.approveMcpCapability({ capability, body }));
    await reply(given);
  }

  return (
    <PermissionCard title={`Allow the agent to run ${capability}?`} reply={recordAndReply}>
      {attachFacts && <Attachment {...attachFacts} />}
      <pre className="code">{shownText(JSON.stringify(body, null, 2))}</pre>
      {sendFacts && <Attachments {...sendFacts} />}
      {request.permission === EXECUTE_LOCKED_CAPABILITY_PERMISSION && (
        <p>This goes out to other people and can't be taken back.</p>
      )}
    </PermissionCard>
  );
}

/**
 * `draft` is optional. Without it there is neither a note on a replaced file nor a total.
 */
const Attachment = ({ name, size, folder, draft }: AttachFacts) => (
  <>
    <p>
      Attach {shownName(name)} ({sizeInWords(size)}) from {shownName(folder)}.
      {draft?.replaces && ` It replaces ${shownName(draft.replacedName ?? "a file of that name")}.`}
    </p>
    {draft && <Total {...draft} />}
  </>
);

/**
 * What is left after taking out `attachments` is passed on as the size of the draft.
 */
const Attachments = ({ attachments, ...total }: SendFacts) => (
  <>
    <p>
      With{" "}
      {attachments.map(({ name, size }) => `${shownName(name)} (${sizeInWords(size)})`).join(", ")}.
    </p>
    <Total {...total} />
  </>
);

/**
 * `tooBig` arrives with the facts and isn't worked out from `totalBytes` here. It also drops the
 * soft, small style so that the warning stands out.
 */
const Total = ({ totalBytes, tooBig }: DraftSize) => (
  <p className={tooBig ? "" : "soft small"}>
    The draft's attachments come to {sizeInWords(totalBytes)}
    {tooBig ? ", more than a mail can usually carry." : "."}
  </p>
);

/**
 * Kilobytes are rounded up, so that a file of 1 byte reads "1 KB" and not "0 KB"; 1536 bytes read
 * "2 KB". From 1,048,576 bytes on there is one decimal: 1,572,864 bytes read "1.5 MB".
 */
export const sizeInWords = (bytes: number) =>
  bytes < 1024 * 1024 ? `${Math.ceil(bytes / 1024)} KB` : `${(bytes / 1024 / 1024).toFixed(1)} MB`;
