// What the member can do with a page and its artifact.
import type { PublishResult } from "@ombrelay/types/artifacts";
import PanelRight from "lucide-react/icons/panel-right";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import { Button } from "../../ui/button.tsx";
import { confirm } from "../../ui/dialog.tsx";
import { openArtifactTab } from "../artifact-views/open-tab.ts";
import { reworded } from "./failure-words.ts";

/**
 * The catch handler throws again, so a failed publish still rejects and callers get either a
 * result or an error, with words for the member where the code is known.
 */
export const publish = ({ server }: App, page: { path: string; title?: string; move?: boolean }) =>
  server.ask<PublishResult>("POST /app/artifacts/publish", page).catch(reworded);

export function OpenArtifact({ id, name }: { id: string; name: string }) {
  const app = useApp();
  return (
    <Button icon={PanelRight} onClick={() => openArtifactTab(app, { id, name })}>
      Open page
    </Button>
  );
}

/**
 * Calls onDone only after the server has withdrawn the page. A "no" to the question ends early,
 * and a refused request throws before onDone is reached, so the caller's view never shows a
 * withdrawal that failed. onDone may return a promise, which is awaited.
 */
export function Withdraw({ id, onDone }: { id: string; onDone(): unknown }) {
  const app = useApp();
  async function withdraw() {
    const text = "Its link stops working, and what people saved in it is deleted. Your files stay.";
    if (
      !(await confirm(app, {
        title: "Withdraw this page?",
        text,
        action: "Withdraw",
        danger: true,
      }))
    )
      return;
    await app.server.ask("POST /app/artifacts/withdraw", { id }).catch(reworded);
    await onDone();
  }
  return <Button onClick={withdraw}>Withdraw…</Button>;
}
