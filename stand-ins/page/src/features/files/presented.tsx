// The files that the agent handed over: a card in the chat, and the project's list of them.
import FileText from "lucide-react/icons/file-text";
import Folder from "lucide-react/icons/folder";
import PackageOpen from "lucide-react/icons/package-open";
import { useApp } from "../../app/context.ts";
import type { ToolCardProps } from "../../app/feature.ts";
import { useLoad, useProject } from "../../app/hooks.ts";
import { Button } from "../../ui/button.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Badge, Card, Empty, Row, Rows } from "../../ui/layout.tsx";
import { nameOf, openFile, type ProjectFile, useRefresh } from "./file-tabs.ts";

type Presented = {
  path: string;
  title: string | null;
  exists: boolean;
  kind?: "folder";
  /**
   * Three cases matter to the list: true shows the version, false shows "Withdrawn", and a missing
   * value shows no badge.
   */
  published?: boolean;
  version?: number;
};

/**
 * The path is shown under the title only if it adds something. Without a title, "docs/plan.md" is
 * headed "plan.md" with the path below, while "plan.md" appears once.
 */
export function PresentedCard({ part: { state }, projectId }: ToolCardProps) {
  // The metadata may be missing or incomplete, hence the empty object and `Partial`.
  const { path, title } = (state.metadata ?? {}) as Partial<Presented>;
  // There is no card until the tool call has completed and its metadata names a path.
  if (state.status !== "completed" || !path) return null;
  return (
    <Card title={title || nameOf(path)} icon={FileText} actions={<Open {...{ projectId, path }} />}>
      {path !== (title || nameOf(path)) && <p className="soft small">{path}</p>}
    </Card>
  );
}

export function PresentedList({ shown }: { shown: boolean }) {
  const { server } = useApp();
  const projectId = useProject()?.id ?? "";
  // Without a project the list is empty at once and the server isn't asked.
  const list = useLoad(
    async () =>
      projectId
        ? (await server.askIn<{ items: Presented[] }>(projectId, "GET /artifacts")).items
        : [],
    projectId,
  );
  useRefresh(shown, list.reload);
  // Only a list that has loaded and is empty gets this text. A load without a value yet is left to
  // `Loaded`.
  if (list.value?.length === 0) {
    return <Empty icon={PackageOpen}>What the agent hands over to you is listed here.</Empty>;
  }
  // A folder or a file that is gone gets no "Open" button, since `openFile` leads to a view of a
  // single existing file.
  return (
    <Loaded load={list}>
      {(items) => (
        <section className="files-view" aria-label="Artifacts">
          <Rows>
            {items.map(({ path, title, exists, kind, published, version }) => (
              <Row
                key={path}
                icon={kind ? Folder : FileText}
                title={title ?? nameOf(path)}
                description={path !== (title ?? nameOf(path)) && path}
              >
                {published && <Badge tone="good">Published, version {version}</Badge>}
                {published === false && <Badge>Withdrawn</Badge>}
                {!exists && <Badge tone="warning">No longer there</Badge>}
                {exists && !kind && <Open projectId={projectId} path={path} />}
              </Row>
            ))}
          </Rows>
        </section>
      )}
    </Loaded>
  );
}

/**
 * The spoken label includes the path, because a list can hold many buttons that all read "Open".
 */
function Open(file: ProjectFile) {
  const app = useApp();
  return (
    <Button aria-label={`Open ${file.path}`} onClick={() => openFile(app, file)}>
      Open
    </Button>
  );
}
