// Plugins from the organisation's marketplaces, from colleagues and from public repositories.
import { shownName } from "@ombrelay/types/shown-text";
import Puzzle from "lucide-react/icons/puzzle";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useLoad, useProject } from "../../app/hooks.ts";
import { Button } from "../../ui/button.tsx";
import { askForText, confirm } from "../../ui/dialog.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Badge, Empty, Row, Rows, Section } from "../../ui/layout.tsx";
import { createCatalogue, type Installed, type Offered, type Preview } from "./catalogue.ts";

export const plugins: Feature = {
  settingsSections: [{ id: "plugins", title: "Plugins", icon: Puzzle, View: Plugins }],
};

/**
 * The catalogue's server calls are made within a project, so without one there is nothing to ask.
 */
function Plugins() {
  const project = useProject();
  return project ? <PluginList projectId={project.id} /> : <Empty>Start a chat first.</Empty>;
}

function PluginList({ projectId }: { projectId: string }) {
  const app = useApp();
  // Made anew on each render, which loses nothing, because the catalogue keeps no state between
  // calls. The load is keyed by the project's id, not by this object.
  const catalogue = createCatalogue(app, projectId);
  const load = useLoad(catalogue.load, projectId);

  // The common end of both ways to install. Warnings are shown as failure notices although the
  // install went through, and the reload then moves the plugin from the offered rows to the
  // installed ones. The default covers an answer from a repository install that has no warnings.
  async function installed(warnings: string[] = []) {
    for (const warning of warnings) app.notices.fail(new Error(warning));
    await load.reload();
  }

  // Calls the same route twice: first as a dry run, whose preview fills the question, then for
  // real once the member agrees. No address, or a "no" to the question, ends it before the second
  // call.
  async function addFromAddress() {
    const ask = { title: "Add a plugin from GitHub", label: "Address", action: "Look up" };
    const url = await askForText(app, ask);
    if (!url) return;
    const { preview } = await catalogue.fromRepository(url, true);
    const text = <PreviewText {...preview} />;
    if (!(await confirm(app, { title: `Install ${preview.name}?`, text, action: "Install" })))
      return;
    await installed((await catalogue.fromRepository(url, false)).warnings);
  }

  // Names the skipped paths in the question, so that the member sees what the consent covers. The
  // confirmation must succeed before the reload, which fetches the record that decides between the
  // two badges.
  async function allow({ pluginId, name, skippedObjects = [] }: Installed) {
    const parts = skippedObjects.map(({ path }) => path).join(", ");
    const text = `It can run code on this computer: ${parts}. Allow it only if you trust its author.`;
    if (!(await confirm(app, { title: `Allow ${name}?`, text, action: "Allow" }))) return;
    await catalogue.confirm(pluginId);
    await load.reload();
  }

  // The button shows only the verb, so a list has many that read "Remove". The label adds the
  // plugin's name for screen readers.
  const action = (verb: string, name: string, run: () => Promise<unknown>) => (
    <Button aria-label={`${verb} ${name}`} onClick={run}>
      {verb}
    </Button>
  );

  // What counts is whether skippedObjects is there, not how long it is: an empty array is truthy
  // and would still show "Waits for you" and the Confirm button.
  const installedRow = (plugin: Installed) => (
    <Row key={plugin.pluginId} title={plugin.name} description={plugin.description}>
      {plugin.skippedObjects ? (
        <Badge tone="warning">Waits for you</Badge>
      ) : (
        <Badge tone="good">Installed</Badge>
      )}
      {plugin.skippedObjects && action("Confirm", plugin.name, () => allow(plugin))}
      {action("Remove", plugin.name, () => catalogue.remove(plugin.pluginId).then(load.reload))}
    </Row>
  );

  // Drawn only for plugins that aren't in the install record. A dismissed one shows "Dismissed" in
  // place of its marketplace, and can still be installed by hand.
  const offeredRow = (plugin: Offered, isDismissed: boolean) => (
    <Row key={plugin.id} title={plugin.name} description={plugin.description}>
      <Badge>{isDismissed ? "Dismissed" : plugin.marketplace.name}</Badge>
      {action("Install", plugin.name, () => catalogue.install(plugin).then(installed))}
    </Row>
  );

  return (
    <Section
      title="Plugins"
      description="Sets of skills, commands and connectors, for all your projects."
      actions={<Button onClick={addFromAddress}>Add from an address</Button>}
    >
      <Loaded load={load}>
        {({ offered, plugins, dismissedPluginIds }) => (
          <Rows>
            {Object.values(plugins).map(installedRow)}
            {offered
              .filter(({ id }) => !plugins[id])
              .map((plugin) => offeredRow(plugin, dismissedPluginIds.includes(plugin.id)))}
          </Rows>
        )}
      </Loaded>
    </Section>
  );
}

/**
 * Lists the components first and then the warnings. An "mcp" component named "notes" with the
 * description "run notes" becomes "mcp: notes, run notes", while a "skill" of that name shows only
 * "skill: notes". Each line is also its React key.
 */
const PreviewText = ({ components, warnings }: Preview) => (
  <ul>
    {[
      ...components.map(({ type, name, description }) =>
        // Its description is what it runs.
        shownName(
          type === "mcp" && description ? `mcp: ${name}, ${description}` : `${type}: ${name}`,
        ),
      ),
      ...warnings,
    ].map((line) => (
      <li key={line}>{line}</li>
    ))}
  </ul>
);
