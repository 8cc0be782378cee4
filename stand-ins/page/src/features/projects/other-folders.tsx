// The folders that a project's chats may use besides its own.
import Folder from "lucide-react/icons/folder";
import FolderPlus from "lucide-react/icons/folder-plus";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import { useStore } from "../../app/store.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { Empty, Row, Rows } from "../../ui/layout.tsx";

/**
 * Returns what the dialog service returns, so a menu item can hand it on as its own result.
 */
export const showOtherFolders = (app: App, projectId: string) =>
  app.dialogs.show((close) => <OtherFolders projectId={projectId} close={close} />);

function OtherFolders({ projectId, close }: { projectId: string; close(): void }) {
  const { bridge, server, projects, engineReloads, notices } = useApp();
  // Read from the shared project list and not copied into local state, so a refresh of that list
  // redraws the dialog. A project that is missing from the list, or has no extra folders, gives an
  // empty array.
  const folders = useStore(projects.list).find(({ id }) => id === projectId)?.extraFolders ?? [];

  // Sends the whole new list and not a difference: with folders "a" and "b", removing "a" sends
  // only "b". The refresh comes after the server has accepted the list, and it is what brings the
  // change into the dialog.
  async function save(extraFolders: string[]) {
    await server.ask(`PATCH /workspaces/${projectId}/folders`, { extraFolders });
    // Not awaited, so the list refreshes without waiting for the engine. It therefore needs its
    // own catch, or a failure would be an unhandled rejection.
    engineReloads.request().catch(notices.fail);
    await projects.refresh();
  }

  async function add() {
    const path = await bridge.invokeDesktop("pickDirectory", {
      title: "Add a folder to the project",
    });
    // Anything but a string means that no folder was chosen, and nothing is saved.
    if (typeof path === "string") await save([...folders, path]);
  }

  const actions = (
    <>
      <Button icon={FolderPlus} onClick={add}>
        Add folder
      </Button>
      <Button look="primary" onClick={() => close()}>
        Done
      </Button>
    </>
  );
  return (
    <Dialog title="Other folders" wide onClose={close} actions={actions}>
      <p className="soft">The agent may read and change these too, in every chat of the project.</p>
      {folders.length === 0 && <Empty icon={Folder}>You haven't added a folder.</Empty>}
      {folders.length > 0 && (
        <Rows>
          {folders.map((path) => (
            <Row key={path} icon={Folder} title={path}>
              <Button onClick={() => save(folders.filter((other) => other !== path))}>
                Remove
              </Button>
            </Row>
          ))}
        </Rows>
      )}
    </Dialog>
  );
}
