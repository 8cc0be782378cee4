// Attaches files to a message, lists them, and asks before the agent runs one.
import { MAX_ATTACHMENT_BYTES } from "@ombrelay/types/limits";
import { shownName, shownText } from "@ombrelay/types/shown-text";
import Paperclip from "lucide-react/icons/paperclip";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { ComposerProps, Feature, PermissionCardProps } from "../../app/feature.ts";
import { Button } from "../../ui/button.tsx";
import { focusComposer } from "../../ui/focus.ts";
import { PermissionCard } from "../../ui/permission-card.tsx";
import { attach } from "./attach.ts";
import { AttachmentList } from "./attachment-list.tsx";

/**
 * Used twice below, as the panel's offer and as the run of the "show-attachments" action, so both
 * open the same tab.
 */
const list = {
  title: "Attachments",
  // The id is fixed and names no project; AttachmentList finds the current project itself.
  open: ({ panel }: App) =>
    panel.open({ id: "attachments", kind: "attachments", title: "Attachments" }),
};

export const attachments: Feature = {
  order: 10,
  composerActions: [Attach],
  panelTabs: [{ kind: "attachments", icon: Paperclip, View: AttachmentList, offer: list }],
  actions: [{ id: "show-attachments", title: "Show attachments", icon: Paperclip, run: list.open }],
  permissionCards: [{ permission: "run_attached_file", View: RunQuestion }],
};

/**
 * Picks files and hands each one to attach, which uploads it and keeps its chip in the draft.
 */
function Attach({ place, draft }: ComposerProps) {
  const app = useApp();
  async function pick() {
    // The limit goes to the picker. A file that comes back without data is marked as too large by
    // attach.
    const options = { title: "Attach files", maxBytes: MAX_ATTACHMENT_BYTES };
    const files = await app.bridge.invokeDesktop("pickFilesToAttach", options);
    focusComposer();
    // Focus has already gone back to the composer by now, so cancelling the picker leaves the
    // member there, too.
    if (!files) return;
    // A chat without a project uploads into the chat folder. It is ensured after the pick, so a
    // cancelled pick doesn't ask for one.
    const projectId = place.projectId ?? (await app.projects.ensureChatFolder());
    // The uploads run side by side and aren't awaited, since attach shows a failure on the file's
    // own chip and one file need not hold up the others.
    for (const file of files) void attach(app, { projectId, draft }, file);
  }
  return (
    <Button look="quiet" icon={Paperclip} onClick={pick}>
      Attach
    </Button>
  );
}

/**
 * Asks before an attached file is run, and says where it came from: out of an archive if the
 * metadata names one, otherwise straight from a chat.
 */
function RunQuestion({ request: { metadata = {}, always }, reply }: PermissionCardProps) {
  const { file, archive, command } = metadata;
  // The text about lasting permission is passed along just when the request lists something to
  // allow for good. The command is shown in full below, so that the member can judge what will
  // run.
  return (
    <PermissionCard
      title={`Run ${file}?`}
      reply={reply}
      always={
        always.length > 0
          ? "the agent may then run this file whenever it likes, also with other arguments, as long as the file stays the same."
          : undefined
      }
    >
      <p>
        {archive ? `It came out of ${shownName(String(archive))}.` : "It was attached to a chat."}{" "}
        It can do anything that you can do on this computer, so run it only if you trust its sender.
      </p>
      <pre className="code">{shownText(String(command))}</pre>
    </PermissionCard>
  );
}
