// A project's page as it would be once published, in a sandboxed frame with an origin of its own.
import Eye from "lucide-react/icons/eye";
import RotateCw from "lucide-react/icons/rotate-cw";
import { useEffect, useState } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { FileRowProps } from "../../app/feature.ts";
import { useLoad } from "../../app/hooks.ts";
import type { PanelTab } from "../../app/panel.ts";
import { Button, IconButton } from "../../ui/button.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Empty } from "../../ui/layout.tsx";
import { type ProjectFile, useRefresh } from "../files/file-tabs.ts";

export const PREVIEW_TAB = "preview";

/**
 * Offers a preview for names ending in .html, .htm or .jsx, in upper or lower case, and renders
 * nothing for other files.
 */
export function PreviewRow({ projectId, path }: FileRowProps) {
  const { panel } = useApp();
  if (!/\.(html?|jsx)$/i.test(path)) return null;
  // The project is part of the id because two projects may both have an "index.html", and each
  // needs its own tab.
  const id = `${PREVIEW_TAB}:${projectId}:${path}`;
  const title = `Preview of ${path.split("/").at(-1)}`;
  const open = () => panel.open({ id, kind: PREVIEW_TAB, title, data: { projectId, path } });
  return (
    <Button icon={Eye} onClick={open}>
      Preview
    </Button>
  );
}

/** A component is compiled by the server. */
async function htmlOf({ server, projects }: App, { projectId, path }: ProjectFile) {
  // The compile route isn't tied to a project, so it gets the project's folder joined with the
  // path. Other pages are read as they are through the project's own route, with the relative
  // path.
  if (/\.jsx$/i.test(path)) {
    const query = new URLSearchParams({ path: `${projects.find(projectId)?.path}/${path}` });
    return (await server.ask<{ html: string }>(`GET /app/artifacts/preview?${query}`)).html;
  }
  const route = `GET /files/content?${new URLSearchParams({ path })}` as const;
  return (await server.askIn<{ content: string }>(projectId, route)).content;
}

export function PreviewTab({ tab, shown }: { tab: PanelTab; shown: boolean }) {
  const app = useApp();
  const load = useLoad(() => htmlOf(app, tab.data as ProjectFile));
  const [run, setRun] = useState(0);
  useRefresh(shown, load.reload);
  // The new run changes the key of Frame and so mounts it afresh. Without that, a reload that
  // brings the same HTML would leave the old page running. The count rises after the load, so that
  // the new frame starts with the new content.
  const again = () => load.reload().then(() => setRun(run + 1));
  return (
    <>
      <div className="artifact-bar line">
        <span className="grow soft small">Preview. Only you see it.</span>
        <IconButton icon={RotateCw} label="Load again" onClick={again} />
      </div>
      <Loaded load={load}>{(html) => <Frame key={run} html={html} title={tab.title} />}</Loaded>
    </>
  );
}

/**
 * Registers the HTML with the shell and frames the address it gets. The address is undefined until
 * the shell answers, null when the page is too large, and otherwise a URL.
 */
function Frame({ html, title }: { html: string; title: string }) {
  const { bridge, notices } = useApp();
  const [address, setAddress] = useState<string | null>();
  useEffect(() => {
    const registered = bridge.preview.register(html);
    registered.then(setAddress, notices.fail);
    const revoke = (url: string | null) => url && void bridge.preview.revoke(url.split("/")[2]!);
    // Cleanup waits for the registration, so a page whose frame goes away before the answer is
    // still revoked. The empty handler is there because notices.fail already receives the
    // rejection above.
    return () => void registered.then(revoke, () => {});
  }, [bridge, notices, html]);

  if (address === null) return <Empty>This page is too large to preview.</Empty>;
  if (!address) return null;
  // Scripts may run, but without allow-same-origin the page can't reach into the app. The key
  // gives each address a new iframe.
  return (
    <iframe key={address} className="preview" title={title} sandbox="allow-scripts" src={address} />
  );
}
