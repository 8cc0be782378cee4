// The box in which the member gives a site a password or picks a certificate.
import type { SiteQuestion, SiteReply } from "@ombrelay/types/desktop/browser";
import { useEffect, useEffectEvent, useState } from "react";
import { useApp } from "../../app/context.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { Field } from "../../ui/layout.tsx";

/** Shows the oldest open question, until it is answered here or leaves the shell's list. */
export function useSiteQuestions() {
  // The shell owns the list of open questions. This hook copies it, and opens or closes a box as
  // the first entry changes.
  const { bridge, dialogs, notices } = useApp();
  const [questions, setQuestions] = useState<SiteQuestion[]>([]);
  const [first] = questions;

  useEffect(() => {
    // Questions that were open before this mounted come from this call, later ones from the
    // subscription below. Either one replaces the whole list.
    bridge.browser.siteQuestions().then(setQuestions, notices.fail);
    return bridge.browser.onSiteQuestions(setQuestions);
  }, [bridge, notices]);

  // As an effect event it reads the current `first` without depending on it. A new list that
  // starts with the same id therefore leaves the open box alone, with whatever was typed in it.
  const showFirst = useEffectEvent((id: string) => {
    // Sending a reply doesn't call `closeBox`. That happens when the shell's list no longer starts
    // with this id and the effect below cleans up.
    const answer = (reply: SiteReply) =>
      bridge.browser.answerSiteQuestion(id, reply).catch(notices.fail);
    // Does nothing until `dialogs.show` hands over the real function, so the cleanup can be called
    // even before that.
    let closeBox = () => {};
    void dialogs.show((close) => {
      closeBox = close;
      return <QuestionBox question={first!} answer={answer} />;
    });
    return () => closeBox();
  });
  // With questions A and B open, an answer to A makes the list [B]: the id changes, the cleanup
  // closes A's box, and B's is shown. An empty list has no id, so only the cleanup runs.
  const id = first?.id;
  useEffect(() => (id ? showFirst(id) : undefined), [id]);
}

/**
 * The names of the fields become the keys of the reply: `username` and `password` for a sign-in,
 * otherwise `certificate` with the id of the chosen option. Cancelling and closing both answer
 * null, so the shell gets a reply either way.
 */
function QuestionBox({
  question,
  answer,
}: {
  question: SiteQuestion;
  answer(reply: SiteReply): void;
}) {
  const isSignIn = question.kind === "sign-in";
  return (
    <Dialog
      title={isSignIn ? `Sign in to ${question.site}` : `Choose a certificate for ${question.site}`}
      onClose={() => answer(null)}
      onSubmit={(values) => answer(Object.fromEntries(values) as SiteReply)}
      actions={
        <>
          <Button onClick={() => answer(null)}>Cancel</Button>
          <Button type="submit" look="primary">
            {isSignIn ? "Sign in" : "Send"}
          </Button>
        </>
      }
    >
      <div className="soft">Your answer goes to this site only. The agent doesn't see it.</div>
      {isSignIn ? (
        <>
          <Field label="User name">
            <input name="username" autoComplete="off" />
          </Field>
          <Field label="Password">
            <input name="password" type="password" autoComplete="off" />
          </Field>
        </>
      ) : (
        <Field label="Certificate">
          <select name="certificate">
            {question.certificates.map(({ id, name, issuer }) => (
              <option key={id} value={id}>
                {issuer ? `${name}, issued by ${issuer}` : name}
              </option>
            ))}
          </select>
        </Field>
      )}
    </Dialog>
  );
}
