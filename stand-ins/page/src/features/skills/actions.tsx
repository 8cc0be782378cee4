// What the member can do on the Skills screen. Each change ends with `changed`.
import type { SkillWriteResult } from "@ombrelay/types/desktop/skills";
import type { App } from "../../app/app.ts";
import { Button } from "../../ui/button.tsx";
import { askForText, confirm, Dialog } from "../../ui/dialog.tsx";
import { Field } from "../../ui/layout.tsx";

/**
 * What the server lists for one skill. `path` goes back with a rename or a removal, while reading
 * and saving the text go by `name` alone.
 */
export type ListedSkill = {
  name: string;
  description: string;
  path: string;
  group: "yours" | "builtin" | "plugin";
  /**
   * Absent for a skill that is in use. When present, SkillRow shows the reason in place of the
   * description.
   */
  notUsed?: { reason: "clash" | "own" | "link" | "no_name" };
};

/**
 * `changed` runs only after a change has succeeded. A cancelled dialog returns before it, and a
 * failed request throws past it.
 */
export function createSkillActions(app: App, projectId: string, changed: () => Promise<void>) {
  const { bridge, server, notices } = app;
  // The encoding keeps a name within one path segment: `a/b` becomes `a%2Fb`.
  const routeOf = ({ name }: ListedSkill) => `/skills/${encodeURIComponent(name)}` as const;

  // The common end of all three imports. A result that isn't `ok` becomes an error carrying
  // `stderr`; otherwise the member is told before the lists are fetched again.
  async function imported({ ok, stderr, name, note }: SkillWriteResult) {
    if (!ok) throw new Error(stderr);
    const more = note ? " The agent won't use it until it has a description." : "";
    notices.tell(`Imported ${name}.${more}`);
    await changed();
  }

  // Anything but a single path ends the import without a word. The first try never overwrites, and
  // only the refusal `exists` leads to a question. A yes sends the same path again with
  // `overwrite`; any other result goes straight to `imported`.
  async function importFrom(picked: unknown) {
    if (typeof picked !== "string") return;
    const result = await bridge.invokeDesktop("importSkill", picked);
    if (result.refusal?.code !== "exists") return imported(result);
    const text = `You already have a skill named ${result.name}. All its files would be replaced.`;
    if (!(await confirm(app, { title: "Replace the skill?", text, action: "Replace" }))) return;
    return imported(await bridge.invokeDesktop("importSkill", picked, { overwrite: true }));
  }

  const filters = [{ name: "Skill archives", extensions: ["zip", "skill"] }];
  return {
    importFolder: () => bridge.invokeDesktop("pickDirectory").then(importFrom),
    importArchive: () => bridge.invokeDesktop("pickFile", { filters }).then(importFrom),
    // This skips `importFrom`, so a name that is already taken is not offered for replacement
    // here.
    copy: (folder: string) => bridge.invokeDesktop("importSkillElsewhere", folder).then(imported),

    // The text is fetched when the dialog opens, not taken from the list. `editText` gives `true`
    // only after a successful save, so Cancel doesn't trigger a refresh.
    async edit(skill: ListedSkill) {
      const { name } = skill;
      const { content } = await server.askIn<{ content: string }>(
        projectId,
        `GET ${routeOf(skill)}`,
      );
      const save = (text: string) =>
        server.askIn(projectId, "POST /skills", { name, content: text });
      if (await editText(app, { title: `Edit ${name}`, content, save })) await changed();
    },

    async rename(skill: ListedSkill) {
      const ask = { title: `Rename ${skill.name}`, label: "New name", action: "Rename" };
      const name = await askForText(app, ask);
      if (!name) return;
      // The old name is in the route and the new one in the body.
      await server.askIn(projectId, `POST ${routeOf(skill)}/rename`, { name, path: skill.path });
      await changed();
    },

    async remove(skill: ListedSkill) {
      const text = "Its folder is deleted with everything in it.";
      const ask = { title: `Remove ${skill.name}?`, text, action: "Remove", danger: true };
      if (!(await confirm(app, ask))) return;
      // Escapes the path for the query: `/a b&c` becomes `path=%2Fa+b%26c`.
      const query = new URLSearchParams({ path: skill.path });
      await server.askIn(projectId, `DELETE ${routeOf(skill)}?${query}`);
      await changed();
    },
  };
}

/**
 * `content` only fills the textarea at first; on submit the text is read from the form field named
 * `text`. What `save` resolves to is ignored: resolving closes the dialog, rejecting keeps it.
 */
type Editing = { title: string; content: string; save(text: string): Promise<unknown> };

/** The dialog stays open when the save is refused, so that the text isn't lost. */
const editText = (app: App, { title, content, save }: Editing) =>
  app.dialogs.show<true>((close) => (
    <Dialog
      wide
      title={title}
      onClose={close}
      onSubmit={(values) =>
        save(String(values.get("text"))).then(() => close(true), app.notices.fail)
      }
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button type="submit" look="primary">
            Save
          </Button>
        </>
      }
    >
      <Field label="SKILL.md">
        <textarea name="text" className="code" rows={18} defaultValue={content} />
      </Field>
    </Dialog>
  ));
