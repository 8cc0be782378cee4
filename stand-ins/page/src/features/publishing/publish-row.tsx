// Above a page in the side panel: whether it is published, and the buttons that change that.
import type { PublishBadge } from "@ombrelay/types/artifacts";
import Globe from "lucide-react/icons/globe";
import { useApp } from "../../app/context.ts";
import type { FileRowProps } from "../../app/feature.ts";
import { useLoad, useRepeat } from "../../app/hooks.ts";
import { Button } from "../../ui/button.tsx";
import { Badge } from "../../ui/layout.tsx";
import { nameOf } from "../files/file-tabs.ts";
import { OpenArtifact, publish, Withdraw } from "./artifact-actions.tsx";

/**
 * PublishRow decides from the path whether a file is a page that can be published, and only then
 * mounts PageRow, which polls the server for the page's badge. The badge settles both the label
 * and the buttons. Publishing and withdrawing both end in the same reload, so the row shows what
 * the server answers and keeps no state of its own.
 */
const BADGE_EVERY_MS = 3000;

export function PublishRow({ projectId, path, shown }: FileRowProps) {
  const folder = useApp().projects.find(projectId)?.path;
  const isPage = /\.(html|jsx)$/i.test(path);
  // PageRow holds the hooks that poll, so a hidden row, another file type or an unknown project
  // costs no request.
  return shown && isPage && folder ? <PageRow path={`${folder}/${path}`} /> : null;
}

function PageRow({ path }: { path: string }) {
  const app = useApp();
  const route = `GET /app/artifacts/published?path=${encodeURIComponent(path)}` as const;
  const { value: badge, reload } = useLoad(() => app.server.ask<PublishBadge>(route), path);
  useRepeat(reload, BADGE_EVERY_MS);
  if (!badge?.available) return null;

  const { policy, changedSincePublish, withdrawn } = badge;
  // A withdrawn page counts as not live even when the badge still carries its published version,
  // so it gets "Publish" and not "Publish again".
  const live = withdrawn ? null : badge.published;
  return (
    <section className="publish-row" aria-label="Publishing">
      <span className="line publish-state">
        {live ? (
          <Badge tone="good">Published, version {live.version}</Badge>
        ) : (
          <Badge>{withdrawn ? "Withdrawn" : "Not published"}</Badge>
        )}
        {live && changedSincePublish && <Badge tone="warning">Changed since</Badge>}
      </span>
      {live && <OpenArtifact id={live.id} name={nameOf(path)} />}
      {live && <Withdraw id={live.id} onDone={reload} />}
      {policy !== "deny" && (!live || changedSincePublish) && (
        <Button look="primary" icon={Globe} onClick={() => publish(app, { path }).then(reload)}>
          {live ? "Publish again" : "Publish"}
        </Button>
      )}
    </section>
  );
}
