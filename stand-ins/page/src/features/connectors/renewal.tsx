// When the rail's token is renewed.
import { type ReactNode, useEffect, useState } from "react";
import { useApp } from "../../app/context.ts";
import { useStore } from "../../app/store.ts";
import { Spinner } from "../../ui/button.tsx";
import { Splash } from "../../ui/layout.tsx";

/** Looks at the clock often instead of sleeping until the time: the computer may sleep too. */
const CHECK_EVERY_MS = 3000;
const LONGEST_WAIT_MS = 8000;
const WAS_TRIED = "rail-was-tried";

const warn = (error: unknown) => console.warn(`[brivane] the rail wasn't renewed: ${error}`);

export function useRailRenewal() {
  const { account, rail } = useApp();
  const organisationId = useStore(account.organisationId);
  useEffect(() => {
    if (!organisationId) return;
    const check = () => void rail.renewIfDue().catch(warn);
    check();
    const timer = setInterval(check, CHECK_EVERY_MS);
    return () => clearInterval(timer);
  }, [rail, organisationId]);
}

/** The first connection reloads the engine, which would cut off a message sent meanwhile. */
export function FirstConnectionGate({ children }: { children: ReactNode }) {
  const { account, rail } = useApp();
  const [isWaiting, setWaiting] = useState(
    () => !!account.organisationId.get() && !localStorage.getItem(WAS_TRIED),
  );
  useEffect(() => {
    if (!isWaiting) return;
    const open = () => {
      localStorage.setItem(WAS_TRIED, "1");
      setWaiting(false);
    };
    const timer = setTimeout(open, LONGEST_WAIT_MS);
    void rail.renewIfDue().catch(warn).then(open);
    return () => clearTimeout(timer);
  }, [rail, isWaiting]);
  if (!isWaiting) return children;
  return (
    <Splash description="Connecting to your organisation">
      <Spinner />
    </Splash>
  );
}
