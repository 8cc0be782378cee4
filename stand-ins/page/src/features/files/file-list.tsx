/*
 * Lists the paths of the current project's files and opens the one clicked as a panel tab. The
 * list is read through a short-lived file session on the server, which is opened, asked for one
 * snapshot and then deleted. Each reading fetches the list from its start, so showing more means
 * reading again with a larger limit.
 */
import File from "lucide-react/icons/file";
import FolderOpen from "lucide-react/icons/folder-open";
import RefreshCw from "lucide-react/icons/refresh-cw";
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import { useLoad, useProject } from "../../app/hooks.ts";
import type { Server } from "../../clients/server.ts";
import { Button, IconButton, NavItem } from "../../ui/button.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Empty } from "../../ui/layout.tsx";
import { openFile, useRefresh } from "./file-tabs.ts";

/**
 * This is both the first limit and the step: 500, then 1,000 after one "Show more", then 1,500.
 */
const PAGE = 500;
/**
 * At this limit the button goes away, even if the list is still truncated.
 */
const MOST = 10_000;

type Catalog = { items: { path: string }[]; total: number; truncated: boolean };

export function FileList({ shown }: { shown: boolean }) {
  const project = useProject();
  if (!project) return <Empty icon={FolderOpen}>Open a project to see its files.</Empty>;
  // The key makes React build `Files` anew for another project, so its limit starts at 500 again.
  return <Files key={project.id} projectId={project.id} shown={shown} />;
}

function Files({ projectId, shown }: { projectId: string; shown: boolean }) {
  const app = useApp();
  const [limit, setLimit] = useState(PAGE);
  const catalog = useLoad(() => readCatalog(app.server, projectId, limit), limit);
  useRefresh(shown, catalog.reload);
  return (
    <Loaded load={catalog}>
      {({ items, total, truncated }) => (
        <nav className="files-view" aria-label="Files">
          <div className="line">
            <span className="grow soft small">{total === 1 ? "1 file" : `${total} files`}</span>
            <IconButton icon={RefreshCw} label="Refresh the files" onClick={catalog.reload} />
          </div>
          {items.map(({ path }) => (
            <NavItem key={path} icon={File} onClick={() => openFile(app, { projectId, path })}>
              {path}
            </NavItem>
          ))}
          {truncated && limit < MOST && (
            <Button onClick={() => setLimit(limit + PAGE)}>Show more</Button>
          )}
        </nav>
      )}
    </Loaded>
  );
}

async function readCatalog(server: Server, projectId: string, limit: number) {
  const { session } = await server.askIn<{ session: { id: string } }>(
    projectId,
    "POST /files/sessions",
    { write: false, ttlSeconds: 60 },
  );
  const route = `/files/sessions/${session.id}` as const;
  try {
    return await server.ask<Catalog>(
      `GET ${route}/catalog/snapshot?includeDirs=false&limit=${limit}`,
    );
  } finally {
    // The session is ended also when the snapshot fails, rather than left to its 60 seconds.
    await server.ask(`DELETE ${route}`);
  }
}
