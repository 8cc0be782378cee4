// Sign-in, the choice of organisation, its models and policies, and the way to the web console.
import "./account.css";
import CircleUser from "lucide-react/icons/circle-user";
import { useEffect } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { ComposerProps, Feature } from "../../app/feature.ts";
import { useRepeat } from "../../app/hooks.ts";
import { useStore } from "../../app/store.ts";
import { unwrap } from "../../clients/failure.ts";
import { Button } from "../../ui/button.tsx";
import { Row, Rows, Section } from "../../ui/layout.tsx";
import { OrganisationGate, Organisations } from "./organisation.tsx";
import { SignInControls, SignInGate } from "./sign-in.tsx";

const SETTINGS_EVERY_MS = 5 * 60_000;

export const account: Feature = {
  order: 10,
  start: (app) => app.account.start(),
  gates: [SignInGate, OrganisationGate],
  duties: [useOrganisationSettings],
  composerActions: [ModelChoice],
  settingsSections: [{ id: "cloud-account", title: "Account", icon: CircleUser, View: Account }],
};

/** While the cloud can't be reached, the app goes on with what it last received. */
function useOrganisationSettings() {
  const app = useApp();
  const organisationId = useStore(app.account.organisationId);
  // The repeat runs with or without an organisation, so both functions check for one themselves.
  useRepeat(() => Promise.all([readMissingModels(app), refreshPolicies(app)]), SETTINGS_EVERY_MS);
  useEffect(() => {
    if (!organisationId) return;
    // Policies that are already held aren't read again here; the repeat renews them. A failure is
    // only logged, and the stores keep what they have.
    Promise.all([readMissingModels(app), app.account.policies.get() ?? refreshPolicies(app)]).catch(
      (error) => console.warn(`[brivane] the organisation's settings weren't read: ${error}`),
    );
  }, [app, organisationId]);
}

/** The app may have started while the cloud couldn't be reached. */
async function readMissingModels({ account }: App) {
  // Only an empty list is filled, so models that are already here aren't renewed by this.
  if (account.organisationId.get() && account.models.get().length === 0)
    await account.refreshModels();
}

/**
 * Stores the policies first, then tells the shell whether the engine may run commands, and
 * restarts the engine only if the shell asks for it. If the policies can't be read, unwrap throws
 * before anything is changed.
 */
async function refreshPolicies({ account, bridge, chats, server }: App) {
  if (!account.organisationId.get()) return;
  const policies = unwrap(await bridge.vantor.getDesktopConfig()) as Record<string, unknown>;
  account.policies.set(policies);
  // Only an explicit false takes the shell commands away; a missing key leaves them allowed.
  const hasNoShell = policies["allowShellCommands"] === false;
  const needsRestart = await bridge.invokeDesktop("setOrgAgentEngine", hasNoShell);
  // With a chat at work, a later refresh does it.
  if (!needsRestart || chats.isAnyRunning()) return;
  await bridge.invokeDesktop("engineRestart");
  // A new start of the server has another address and other tokens, so the connection is read
  // again once the restart is done.
  await server.connect();
}

function ModelChoice({ draft }: ComposerProps) {
  const { account } = useApp();
  const models = useStore(account.models);
  // Without policies, or without this key in them, the member may choose.
  const mayChange = useStore(account.policies)?.["allowModelChange"] !== false;
  const { model } = useStore(draft.options) as { model?: { modelID: string } };
  // As after a change of organisation. The engine would refuse every message of the chat.
  const isGone = model && models.length > 0 && !models.some(({ id }) => id === model.modelID);
  // Taking the model out of the draft makes isGone falsy, so this doesn't repeat. An empty list
  // doesn't count as a loss, since the models may not have been read yet. The effect stands before
  // the early return because hooks must run on every render, and so it also drops the model when
  // no choice is shown.
  useEffect(() => {
    if (isGone) draft.options.update(({ model: _, ...others }) => others);
  }, [isGone, draft]);
  if (models.length < 2 || !mayChange) return null;
  const choose = (modelID: string) =>
    draft.options.update((options) => ({ ...options, model: { providerID: "brivane", modelID } }));
  // With no model in the draft, the first of the list is displayed, but nothing is written to the
  // draft until the member picks one.
  return (
    <select
      aria-label="Model"
      value={model?.modelID ?? models[0]!.id}
      onChange={({ target }) => choose(target.value)}
    >
      {models.map(({ id }) => (
        <option key={id}>{id}</option>
      ))}
    </select>
  );
}

function Account() {
  const { account, bridge } = useApp();
  const user = useStore(account.signIn)?.user;
  const models = useStore(account.models);
  if (!user) {
    return (
      <Section title="Account" description="Sign in to give the agent a model.">
        <SignInControls />
      </Section>
    );
  }
  // A tagged failure becomes a rejection through unwrap instead of passing as a result.
  const openConsole = () => bridge.vantor.openConsole({ destination: "org-settings" }).then(unwrap);
  // A model with the modalities "text" and "image" and a context length of 128000 reads "Reads
  // text and image, 128,000 tokens".
  return (
    <>
      <Section title="Account">
        <Rows>
          <Row icon={CircleUser} title={user.name ?? user.sub} description={user.email}>
            <Button onClick={() => bridge.brivaneAuth.signOut()}>Sign out</Button>
          </Row>
        </Rows>
      </Section>
      <Section title="Organisation" actions={<Button onClick={openConsole}>Open console</Button>}>
        <Organisations />
      </Section>
      <Section title="Models" actions={<Button onClick={account.refreshModels}>Refresh</Button>}>
        <Rows>
          {models.map(({ id, context_length, input_modalities }) => (
            <Row
              key={id}
              title={id}
              description={`Reads ${input_modalities.join(" and ")}, ${context_length.toLocaleString("en")} tokens`}
            />
          ))}
        </Rows>
      </Section>
    </>
  );
}
