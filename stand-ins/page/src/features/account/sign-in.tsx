/*
 * Keeps the app behind a sign-in screen and runs the sign-in from there. The gate and the controls
 * read the same two account stores: the sign-in state and the last failure. While a browser
 * attempt is under way, the controls give way to its progress and its own buttons; when the state
 * no longer names a browser step, the sign-in buttons return, with a notice or failure if there is
 * one.
 */
import type { ReactNode } from "react";
import { useApp } from "../../app/context.ts";
import { useStore } from "../../app/store.ts";
import { Button, Spinner } from "../../ui/button.tsx";
import { ErrorText } from "../../ui/errors.tsx";
import { Splash } from "../../ui/layout.tsx";
import { worded } from "./failure-words.ts";

const NOTICES = {
  "saved-sign-in-unreadable": "Your saved sign-in couldn't be opened. Please sign in again.",
  "sign-in-expired": "Your sign-in has expired. Please sign in again.",
};

/**
 * Keyed by the state's browser step.
 */
const WAITS = {
  opening: "Opening your browser…",
  opened: "Finish signing in in your browser.",
  "not-opened": "Your browser didn't open. Copy the link and paste it there.",
};

export function SignInGate({ children }: { children: ReactNode }) {
  const app = useApp();
  const state = useStore(app.account.signIn);
  const failure = useStore(app.account.signInFailure);
  // Neither a state nor a failure has arrived yet, so nothing is drawn; otherwise the sign-in
  // screen would flash up for members who are already signed in.
  if (!state && !failure) return null;
  // Sign-in is waived by an explicit false alone. A missing bootstrap or a missing setting still
  // asks for it.
  if (state?.user || app.bridge.meta.desktopBootstrap?.requireSignin === false) return children;
  return (
    <Splash title="Sign in" description="You sign in once, in your own browser.">
      <SignInControls />
      <div className="line">
        <Button look="quiet" onClick={() => app.run("get-support")}>
          Get support
        </Button>
        <Button look="quiet" onClick={() => app.run("reset-app")}>
          Reset…
        </Button>
      </div>
    </Splash>
  );
}

export function SignInControls() {
  const { account, bridge } = useApp();
  const state = useStore(account.signIn);
  const failed = useStore(account.signInFailure);
  // worded reads fields of its argument and would throw on undefined, hence the test first.
  const failure = failed ? worded(failed) : undefined;
  // Compared with false because state is undefined when there is just a failure, and the buttons
  // must then still appear.
  if (state?.enabled === false) return <p>Sign-in isn't set up in this build.</p>;
  if (state?.browser) return <Attempt browser={state.browser} />;
  return (
    <>
      {state?.notice && <p role="status">{NOTICES[state.notice]}</p>}
      {failure && <ErrorText error={failure} />}
      <div className="line">
        <Button look="primary" onClick={() => void account.beginSignIn()}>
          Sign in
        </Button>
        <Button onClick={() => void account.beginSignIn({ create: true })}>Create account</Button>
        {failure?.kind === "keychain-denied" && (
          <Button onClick={() => bridge.shell.relaunch()}>Restart</Button>
        )}
      </div>
    </>
  );
}

/**
 * While the browser is "opening", the two link buttons are disabled, but Cancel keeps working.
 */
function Attempt({ browser }: { browser: keyof typeof WAITS }) {
  const { bridge, notices } = useApp();
  const { brivaneAuth } = bridge;
  // The notice appears just when the shell answers that it did copy the link.
  const copyLink = async () => (await brivaneAuth.copySignInLink()) && notices.tell("Link copied.");
  return (
    <>
      <p className="line" role="status">
        <Spinner /> {WAITS[browser]}
      </p>
      <div className="line">
        <Button disabled={browser === "opening"} onClick={() => brivaneAuth.openBrowserAgain()}>
          Open again
        </Button>
        <Button disabled={browser === "opening"} onClick={copyLink}>
          Copy link
        </Button>
        <Button onClick={() => brivaneAuth.cancelSignIn()}>Cancel</Button>
      </div>
    </>
  );
}
