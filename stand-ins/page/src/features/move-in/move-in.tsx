// The settings section that brings pages and skills along from another assistant.
import type { MoveSkillCheck } from "@ombrelay/types/desktop/move-skills";
import type { MovePagePreview, MovePageProblem } from "@ombrelay/types/move-bundle";
import type { LucideIcon } from "lucide-react";
import Globe from "lucide-react/icons/globe";
import Import from "lucide-react/icons/import";
import Sparkles from "lucide-react/icons/sparkles";
import { useState } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useProject } from "../../app/hooks.ts";
import { toFailure } from "../../clients/failure.ts";
import { Button } from "../../ui/button.tsx";
import { ErrorText } from "../../ui/errors.tsx";
import { Field, Row, Rows, Section } from "../../ui/layout.tsx";
import { OpenArtifact } from "../publishing/artifact-actions.tsx";
import { type Bundle, movePage, moveSkill, openBundle, skillRefusalWords } from "./bundle.ts";

export const moveIn: Feature = {
  order: 70,
  settingsSections: [{ id: "move-in", title: "Move in", icon: Import, View: MoveIn }],
};

/**
 * Holds the opened bundle and the error of the last attempt. `Choices` is shown only while there
 * is a bundle.
 */
function MoveIn() {
  const app = useApp();
  const project = useProject();
  const [bundle, setBundle] = useState<Bundle>();
  const [error, setError] = useState<unknown>();

  async function open(file: File | undefined) {
    // Clearing the old bundle first takes `Choices` off the screen while the new one is read.
    // `Choices` builds its items only when it first appears, so without this it would keep showing
    // those of the old bundle.
    setBundle(undefined);
    setError(undefined);
    if (!file) return;
    // With no current project the pages go to the chats' folder, which is ensured first.
    setBundle(await openBundle(app, file, project?.id ?? (await app.projects.ensureChatFolder())));
  }

  return (
    <Section
      title="Move in from another assistant"
      description={`Each page gets a folder in ${project?.name ?? "your chats' folder"}, and is published for you alone until you share it.`}
    >
      <Field label="Bundle: a zip file with your pages and skills">
        <input
          type="file"
          accept=".zip"
          onChange={({ target }) => open(target.files?.[0]).catch(setError)}
        />
      </Field>
      {error !== undefined && <ErrorText error={error} />}
      {bundle && <Choices bundle={bundle} />}
    </Section>
  );
}

/**
 * Both `movePage` and `moveSkill` return this shape, but only a page gives an `artifactId`, which
 * brings the button that opens it.
 */
type Outcome = { text: string; artifactId?: string };

/** A page or a skill. One that can't be moved has no `move`. */
type Item = {
  key: string;
  icon: LucideIcon;
  title: string;
  note: string;
  isTicked: boolean;
  move?: (() => Promise<Outcome>) | undefined;
};

/**
 * The items are made once from the bundle and from then on live in this state, where ticks and
 * outcomes are added to them.
 */
function Choices({ bundle }: { bundle: Bundle }) {
  const app = useApp();
  const [items, setItems] = useState<(Item & { outcome?: Outcome })[]>(() => [
    ...bundle.pages.map((page) => pageItem(app, bundle, page)),
    ...bundle.skills.map((skill) => skillItem(app, bundle, skill)),
  ]);
  // Changes build on the newest items, so an outcome that arrives during a move doesn't undo a
  // tick made meanwhile.
  const change = (key: string, fields: object) =>
    setItems((all) => all.map((item) => (item.key === key ? { ...item, ...fields } : item)));
  const ticked = items.filter(({ isTicked }) => isTicked);

  // Items move one after another, from the list as it was ticked at the click. A failure is
  // written on its own row and doesn't stop the next item. What succeeded is unticked, while what
  // failed stays ticked, so pressing "Move" again tries just that again unless the member ticks
  // more.
  async function moveTicked() {
    for (const { key, move } of ticked) {
      await move?.().then(
        (outcome) => change(key, { outcome, isTicked: false }),
        (error) => change(key, { outcome: { text: `Not moved. ${toFailure(error).message}` } }),
      );
    }
  }

  return (
    <>
      {bundle.unreadable && <ErrorText error="The bundle's skills can't be read." />}
      <Rows>
        {items.map(({ key, icon, title, note, isTicked, move, outcome }) => (
          <Row key={key} icon={icon} title={title} description={outcome?.text ?? note}>
            {outcome?.artifactId && <OpenArtifact id={outcome.artifactId} name={title} />}
            <input
              type="checkbox"
              aria-label={`Move ${title}`}
              checked={isTicked}
              disabled={!move}
              onChange={({ target }) => change(key, { isTicked: target.checked })}
            />
          </Row>
        ))}
      </Rows>
      <div className="line">
        <span className="grow soft small">
          {bundle.skipped.length > 0 &&
            `Not in the bundle: ${bundle.skipped.map(({ title, sourceId }) => title ?? sourceId).join(", ")}`}
        </span>
        <Button look="primary" disabled={ticked.length === 0} onClick={moveTicked}>
          Move
        </Button>
      </div>
    </>
  );
}

/**
 * The `Record` type makes the compiler demand words for every problem that a page can have.
 */
const PROBLEMS: Record<MovePageProblem, string> = {
  empty: "It has no files that can be published.",
  no_index_html: "It has no page to open first.",
  too_many_files: "It has too many files.",
  too_large: "It is too large.",
};

/**
 * A page with a problem can't be moved or ticked. One that the member has changed since can be
 * moved but starts unticked, because moving it would replace those changes.
 */
function pageItem(app: App, bundle: Bundle, page: MovePagePreview): Item {
  const { problem, changedInBrivane } = page;
  // Entries that don't apply are falsy and are filtered out below. A page of 3 files without
  // records that was moved before reads "Files: 3. Records: 0. Moved before."
  const notes = [
    `Files: ${page.fileCount}. Records: ${page.recordCount}.`,
    problem && PROBLEMS[problem],
    page.dataStaysInClaude && "Pack it again with the newest skill to bring its data.",
    page.movedBefore && "Moved before.",
    changedInBrivane && "Moving it again replaces your changes.",
  ];
  // The prefix keeps keys apart when a page's `sourceId` equals a skill's name; `change` finds
  // items by key alone.
  return {
    key: `page:${page.sourceId}`,
    icon: Globe,
    title: page.title,
    note: notes.filter(Boolean).join(" "),
    isTicked: !problem && !changedInBrivane,
    move: problem ? undefined : () => movePage(app, bundle, page),
  };
}

/**
 * Only a new skill starts ticked. One that would replace the member's own can be moved, but must
 * be ticked by hand, and the other two statuses give no `move`, which disables the checkbox.
 */
function skillItem(app: App, bundle: Bundle, skill: MoveSkillCheck): Item {
  const { name, status } = skill;
  // All four notes are built and the status picks one, so the refusal words are also looked up for
  // skills without a refusal, where the general sentence goes unused.
  const notes = {
    new: skill.description ?? "A new skill.",
    already_in_brivane: "You have this skill already.",
    replaces: "It would replace your skill of that name.",
    refused: skillRefusalWords(skill.refusal?.code),
  };
  return {
    key: `skill:${name}`,
    icon: Sparkles,
    title: name,
    note: notes[status],
    isTicked: status === "new",
    move:
      status === "new" || status === "replaces" ? () => moveSkill(app, bundle, skill) : undefined,
  };
}
