// Bug reports and feature requests, the agent's offer to write one, and the support button.
import type { ReportKind } from "@ombrelay/types/desktop/support";
import Bug from "lucide-react/icons/bug";
import LifeBuoy from "lucide-react/icons/life-buoy";
import Lightbulb from "lucide-react/icons/lightbulb";
import { useEffect, useRef } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { Feature, PermissionCardProps, ToolCardProps } from "../../app/feature.ts";
import { Button } from "../../ui/button.tsx";
import { Card, Row, Rows, Section } from "../../ui/layout.tsx";
import { ReportDialog, TITLES } from "./report-dialog.tsx";

/**
 * Each way to a report ends in openReport: the actions, the Help section and the agent's offer. An
 * offer passes through two views that read the same metadata. OfferQuestion puts the question as a
 * permission and replies to it, and AcceptedOffer then follows the tool's part in the chat until
 * it carries the answer "yes", which opens the dialog with the agent's summary as its first words.
 * Support goes another way, through prepareSupport, which saves the log and opens no dialog.
 */
type Offer = { kind: ReportKind; summary: string; answer?: "yes" | "no" };

export const reports: Feature = {
  order: 80,
  settingsSections: [{ id: "help", title: "Help", icon: LifeBuoy, View: Help }],
  permissionCards: [{ permission: "offer_report", View: OfferQuestion }],
  toolCards: [{ tool: "offer_report", View: AcceptedOffer }],
  actions: [
    { id: "report-bug", title: TITLES.bug, icon: Bug, run: (app) => openReport(app, "bug") },
    {
      id: "request-feature",
      title: TITLES.feature,
      icon: Lightbulb,
      run: (app) => openReport(app, "feature"),
    },
    { id: "get-support", title: "Get support", icon: LifeBuoy, run: prepareSupport },
  ],
};

/**
 * The first words fill the field of the dialog and stay open to editing. They are empty unless an
 * offer was accepted.
 */
function openReport(app: App, kind: ReportKind, firstWords = "") {
  void app.dialogs.show((close) => <ReportDialog {...{ kind, firstWords, close }} />);
}

async function prepareSupport({ bridge, notices }: App) {
  const { references } = await bridge.support.prepare();
  // With no references the sentence about the clipboard is left out, so the notice doesn't promise
  // something to paste.
  const copied = references > 0 ? " The references of the last errors are on the clipboard." : "";
  notices.tell(`The log is in your Downloads folder.${copied}`);
}

function Help() {
  const app = useApp();
  return (
    <Section title="Help">
      <Rows>
        <Row icon={Bug} title="Something went wrong">
          <Button onClick={() => openReport(app, "bug")}>{TITLES.bug}</Button>
        </Row>
        <Row icon={Lightbulb} title="Something is missing">
          <Button onClick={() => openReport(app, "feature")}>{TITLES.feature}</Button>
        </Row>
        <Row icon={LifeBuoy} title="Support" description="Saves the log. Nothing is sent.">
          <Button onClick={() => prepareSupport(app)}>Get support</Button>
        </Row>
      </Rows>
    </Section>
  );
}

function OfferQuestion({ request, reply }: PermissionCardProps) {
  const { kind, summary } = request.metadata as Offer;
  const actions = (
    <>
      <Button onClick={() => reply("reject")}>No</Button>
      <Button look="primary" onClick={() => reply("once")}>
        Yes
      </Button>
    </>
  );
  return (
    <Card title={`${TITLES[kind]}?`} icon={kind === "bug" ? Bug : Lightbulb} actions={actions}>
      {summary}
    </Card>
  );
}

/** Opens the dialog as the Yes arrives, but not when an old chat is shown again. */
function AcceptedOffer({ part }: ToolCardProps) {
  const app = useApp();
  // A part may have no metadata yet. The empty object then leaves the answer undefined, which
  // counts as still open.
  const { kind, summary, answer } = (part.state.metadata ?? {}) as Offer;
  // Only the first render sets this. A card that appears before the answer is due to open the
  // dialog, while one that appears with "yes" already there belongs to an old chat and isn't.
  const isDue = useRef(answer === undefined);
  useEffect(() => {
    if (answer !== "yes" || !isDue.current) return;
    // Cleared before opening, so a later run of the effect, for example with a changed summary,
    // doesn't open a second dialog.
    isDue.current = false;
    openReport(app, kind, summary);
  }, [app, kind, summary, answer]);
  // The button stays in the chat, so a member who closed the dialog can open it again.
  if (answer !== "yes") return null;
  return (
    <div className="line">
      <Button onClick={() => openReport(app, kind, summary)}>Open the report</Button>
    </div>
  );
}
