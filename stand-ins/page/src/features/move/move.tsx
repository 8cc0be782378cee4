// The app's own data: what the move from an older version has to say, and Reset.
import type { LeftOut } from "@ombrelay/types/desktop/move";
import HardDrive from "lucide-react/icons/hard-drive";
import { useEffect } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { Row, Rows, Section } from "../../ui/layout.tsx";
import { ResetDialog } from "./reset-dialog.tsx";

/**
 * The functions named here stand further down and can be used already because function
 * declarations are hoisted. Turned into const arrow functions below this object, they would throw
 * as the module loads.
 */
export const move: Feature = {
  order: 90,
  duties: [useFirstStart],
  actions: [{ id: "reset-app", title: "Reset the app", icon: HardDrive, run: openReset }],
  settingsSections: [{ id: "data", title: "App data", icon: HardDrive, View: AppData }],
};

/**
 * The Record type makes the compiler ask for a label for each kind of left-out data. Each label
 * opens a sentence that goes on with a colon and a reason from WHY.
 */
const WHAT: Record<LeftOut["what"], string> = {
  chats: "Your chats",
  undo: "The undo history of some chats",
  settings: "Some settings",
  skills: "Some skills",
  other: "Some other data",
};

/**
 * These follow a colon and get their full stop from takeOverOlderData, so they start in lower case
 * and end bare. An item with "settings" and "space" reads "Some settings: not enough free disk
 * space."
 */
const WHY: Record<LeftOut["why"], string> = {
  newer: "made by a newer version",
  damaged: "damaged",
  crashes: "copying was interrupted several times",
  space: "not enough free disk space",
  secret: "they hold a sign-in of yours, so please connect again here",
  other: "copying failed",
};

/**
 * An effect can't be awaited, so a failure in any step of the takeover ends in a notice here. It
 * runs after the first render, and again only if the app object is replaced.
 */
function useFirstStart() {
  const app = useApp();
  useEffect(() => {
    takeOverOlderData(app).catch(app.notices.fail);
  }, [app]);
}

/**
 * The steps run strictly one after another: the snapshot, the notice about chats, then the notice
 * about the copy. A step that throws skips those after it.
 */
async function takeOverOlderData(app: App) {
  const { move, migration } = app.bridge;
  // This page keeps nothing that the previous release's snapshot could fill.
  if (await migration.readSnapshot()) await migration.ackSnapshot();
  await showChatsNotice(app);
  const copy = await move.copyNotice();
  if (!copy) return;
  await showNotice(app, "Not everything was copied", [
    "This beta has copied your setup from the usual app. Left out, and still there:",
    ...copy.items.map(({ what, why }) => `${WHAT[what]}: ${WHY[why]}.`),
  ]);
}

/**
 * Used at the start and again after the move is run by hand. Without a notice from the bridge it
 * opens nothing.
 */
async function showChatsNotice(app: App) {
  const notice = await app.bridge.move.chatsNotice();
  if (!notice) return;
  await showNotice(app, "Your older chats could not be brought over", [
    `The reason: ${notice.reason}.`,
    'They are kept, untouched, in the folder "chats-kept-aside" of the app\'s data.',
  ]);
}

/**
 * Each line serves as its own React key, so the lines of one notice must differ from each other.
 */
const showNotice = (app: App, title: string, lines: string[]) =>
  app.dialogs.show((close) => (
    <Dialog title={title} onClose={close} actions={<Button onClick={() => close()}>OK</Button>}>
      {lines.map((line) => (
        <div key={line} className="soft">
          {line}
        </div>
      ))}
    </Dialog>
  ));

function openReset(app: App) {
  void app.dialogs.show((close) => <ResetDialog onClose={close} />);
}

function AppData() {
  const app = useApp();

  // Reports the steps that are not "done", each by its id with its note in brackets, or with its
  // status when it has no note. The engine reload is requested even if some steps stay open, and
  // the chats notice waits for that request.
  async function runAgain() {
    const { steps } = await app.bridge.move.runAgain();
    const open = steps.filter(({ status }) => status !== "done");
    const said = open.map(({ id, status, note }) => `${id} (${note ?? status})`).join(", ");
    const unfinished = `Not finished: ${said}. Start the app again to go on with the move.`;
    // With no open step the joined text is empty, which is falsy, and so the move counts as
    // complete. An empty list of steps gives the same message.
    app.notices.tell(said ? unfinished : "The move is complete.");
    await app.engineReloads.request();
    await showChatsNotice(app);
  }

  return (
    <Section title="App data">
      <Rows>
        {app.bridge.move.available && (
          <Row
            title="Data of an older version"
            description="Adds what is missing here, and replaces nothing."
          >
            <Button onClick={runAgain}>Run the move again</Button>
          </Row>
        )}
        <Row title="Reset" description="Starts the app as new. Your projects' files stay.">
          <Button look="danger" onClick={() => openReset(app)}>
            Reset…
          </Button>
        </Row>
      </Rows>
    </Section>
  );
}
