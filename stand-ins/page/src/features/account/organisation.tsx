/*
 * Holds back its children while a signed-in member has no organisation. The gate first asks the
 * account to restore one, shows a spinner meanwhile, and then offers the member's organisations to
 * choose from. Both components read the account's organisationId store, so once a choice lands
 * there the gate opens by itself.
 */
import Building2 from "lucide-react/icons/building-complex";
import { type ReactNode, useEffect } from "react";
import { useApp } from "../../app/context.ts";
import { useLoad } from "../../app/hooks.ts";
import { useStore } from "../../app/store.ts";
import { unwrap } from "../../clients/failure.ts";
import { Button, Spinner } from "../../ui/button.tsx";
import { ErrorText, Loaded } from "../../ui/errors.tsx";
import { Badge, Empty, Row, Rows, Splash } from "../../ui/layout.tsx";
import { worded } from "./failure-words.ts";

export function OrganisationGate({ children }: { children: ReactNode }) {
  const { account, bridge } = useApp();
  const sub = useStore(account.signIn)?.user?.sub;
  const organisationId = useStore(account.organisationId);
  // Without a signed-in user this resolves to undefined and restores nothing.
  const restored = useLoad(async () => sub && account.restoreOrganisation(sub), sub);
  // Another window may choose the organisation.
  useEffect(
    () =>
      bridge.setup.onStateChanged(({ phase }) => {
        // When setup completes in another window, restoring again can pick up the organisation
        // that was chosen there.
        if (phase === "complete") void restored.reload();
      }),
    [bridge, restored.reload],
  );
  // For `npm start -- --signed-in`, which waits for this.
  useEffect(() => {
    document.documentElement.dataset["account"] = organisationId ? "ready" : "";
  }, [organisationId]);

  // Signed-out members pass straight through, since there is no user to choose for.
  if (!sub || organisationId) return children;
  // Tests for the keys, not their values: a restore that finished with undefined still has
  // "value", and must lead to the choice below instead of an endless spinner.
  if (!("value" in restored || "error" in restored)) {
    return (
      <Splash>
        <p className="line soft" role="status">
          <Spinner /> Setting up…
        </p>
      </Splash>
    );
  }
  return (
    <Splash title="Choose your organisation" description="The agent works with its models.">
      {"error" in restored && <ErrorText error={restored.error} />}
      <Organisations />
      <Button look="quiet" onClick={() => bridge.brivaneAuth.signOut()}>
        Sign out
      </Button>
    </Splash>
  );
}

export function Organisations() {
  const { account, bridge } = useApp();
  const bound = useStore(account.organisationId);
  // unwrap comes before the catch, so that a failure it throws is put into the page's words as
  // well.
  const memberships = useLoad(() =>
    bridge.brivaneAuth
      .memberships()
      .then(unwrap)
      .catch((error) => Promise.reject(worded(error))),
  );
  return (
    <Loaded load={memberships}>
      {({ orgs }) =>
        orgs.length === 0 ? (
          <Empty icon={Building2}>You don't belong to an organisation yet.</Empty>
        ) : (
          <Rows>
            {orgs.map(({ id, name, role }) => (
              <Row key={id} icon={Building2} title={name} description={role}>
                {id === bound ? (
                  <Badge tone="good">In use</Badge>
                ) : (
                  <Button aria-label={`Use ${name}`} onClick={() => account.chooseOrganisation(id)}>
                    Use
                  </Button>
                )}
              </Row>
            ))}
          </Rows>
        )
      }
    </Loaded>
  );
}
