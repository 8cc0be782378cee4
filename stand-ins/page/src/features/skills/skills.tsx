// The skills that the agent has, and those that other apps keep on this computer.
import GraduationCap from "lucide-react/icons/graduation-cap";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useLoad, useProject } from "../../app/hooks.ts";
import { Button, IconButton } from "../../ui/button.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Badge, Empty, Row, Rows, Section } from "../../ui/layout.tsx";
import { createSkillActions, type ListedSkill } from "./actions.tsx";
import { DraftCard } from "./draft-card.tsx";

/**
 * The section's id is also what the settings route and the `panel` argument use to open it. The
 * card is drawn for calls of the `create_skill` tool.
 */
export const skills: Feature = {
  settingsSections: [{ id: "skills", title: "Skills", icon: GraduationCap, View: Skills }],
  toolCards: [{ tool: "create_skill", View: DraftCard }],
};

const GROUPS = { yours: "Yours", builtin: "Built in", plugin: "From a plugin" };
/**
 * `clash` and `own` are two sides of a shared name: in the first an organisation's skill is used
 * instead of this one, in the second the member's own is.
 */
const NOT_USED = {
  clash: "Not used: an organisation skill has this name",
  own: "Not used: your own skill has this name",
  link: "Not used: a link that isn't followed",
  no_name: "Not used: it has no name",
};
/** Why a skill that another app keeps can't be copied, by the code that the desktop gives. */
const NOT_COPIED: Record<string, string> = {
  files: "It has more than 2,000 files.",
  bytes: "It is larger than 50 MB.",
  home: "It is a link to your home folder, or to one that holds it.",
  own: "It is a link to one of the app's own folders.",
};

/**
 * The lists need a project for their requests. Checking here lets SkillLists call its hooks with
 * one always at hand.
 */
function Skills() {
  const project = useProject();
  return project ? <SkillLists project={project} /> : <Empty>Start a chat first.</Empty>;
}

/**
 * Two independent sources: the server lists the skills that the agent has, and the desktop looks
 * for those of other apps, starting from the project's path. Both are fetched here so that one
 * callback can refresh them together after a change.
 */
function SkillLists({ project }: { project: { id: string; path: string } }) {
  const app = useApp();
  const list = useLoad(
    () => app.server.askIn<{ items: ListedSkill[] }>(project.id, "GET /skills"),
    project.id,
  );
  const found = useLoad(
    () => app.bridge.invokeDesktop("listSkillsElsewhere", project.path),
    project.id,
  );
  // Handed to the actions as `changed`. The engine's reload must finish first, or the server would
  // list the skills as they were before the change. If it fails, neither list is fetched again.
  const actions = createSkillActions(app, project.id, async () => {
    // The list is what the engine has loaded.
    await app.engineReloads.request();
    // The two lists don't depend on each other, so they load side by side. The second is included
    // because an import or a copy may bear on it too.
    await Promise.all([list.reload(), found.reload()]);
  });

  // "Found elsewhere" appears only once its list has a first entry, so loading and an empty result
  // both leave it out. A refused skill gets a badge instead of Copy, and the reason replaces its
  // description: `bytes` reads "It is larger than 50 MB." A code without an entry in NOT_COPIED
  // keeps the description, but still has no Copy button.
  return (
    <>
      <Section
        title="Skills"
        description={'Ask the agent to "make a skill", or import one.'}
        actions={
          <>
            <Button onClick={actions.importFolder}>Import folder</Button>
            <Button onClick={actions.importArchive}>Import archive</Button>
          </>
        }
      >
        <Loaded load={list}>
          {({ items }) => (
            <Rows>
              {items.map((skill) => (
                <SkillRow key={skill.path + skill.name} skill={skill} actions={actions} />
              ))}
            </Rows>
          )}
        </Loaded>
      </Section>
      {found.value?.[0] && (
        <Section
          title="Found elsewhere"
          description="Skills that other apps keep on this computer."
        >
          <Rows>
            {found.value.map(({ name, path, description, refused }) => (
              <Row
                key={path}
                title={name}
                description={(refused && NOT_COPIED[refused]) ?? description}
              >
                {refused ? (
                  <Badge tone="warning">Can't be copied</Badge>
                ) : (
                  <Button aria-label={`Copy ${name}`} onClick={() => actions.copy(path)}>
                    Copy
                  </Button>
                )}
              </Row>
            ))}
          </Rows>
        </Section>
      )}
    </>
  );
}

/**
 * Taken from the function's return type, so the row follows any change to the actions without a
 * second declaration.
 */
type SkillRowProps = { skill: ListedSkill; actions: ReturnType<typeof createSkillActions> };

/**
 * Only the member's own skills get buttons. Rename is offered just for `clash` and `no_name`, the
 * two reasons that a new name can settle; a link that isn't followed would stay unused under any
 * name. The badge turns to a warning whenever the skill isn't used.
 */
function SkillRow({ skill, actions }: SkillRowProps) {
  const { name, description, group, notUsed } = skill;
  return (
    <Row title={name} description={notUsed ? NOT_USED[notUsed.reason] : description}>
      <Badge tone={notUsed && "warning"}>{GROUPS[group]}</Badge>
      {group === "yours" && (
        <>
          {(notUsed?.reason === "clash" || notUsed?.reason === "no_name") && (
            <Button aria-label={`Rename ${name}`} onClick={() => actions.rename(skill)}>
              Rename
            </Button>
          )}
          <IconButton icon={Pencil} label={`Edit ${name}`} onClick={() => actions.edit(skill)} />
          <IconButton
            icon={Trash2}
            label={`Remove ${name}`}
            onClick={() => actions.remove(skill)}
          />
        </>
      )}
    </Row>
  );
}
