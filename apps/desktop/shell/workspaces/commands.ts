// The window's commands for the workspace list, the folder records and the bootstrap settings.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { defaultWorkspaceOmbrelayConfig } from "@ombrelay/foundation/workspaces/folder-record";
import type { BootstrapCommands } from "@ombrelay/types/desktop/bootstrap";
import type { WorkspaceCommands } from "@ombrelay/types/desktop/workspaces";
import { pathText, trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { createProjectFolder } from "./project-folder.ts";
import type { WorkspaceStore } from "./store.ts";

type Needs = { workspaceStore: WorkspaceStore; roots: { realHome: string } };

/**
 * Maps each command to one call, nearly all of them on the store. What the window sends is
 * untyped, so each argument goes through a helper before it is passed on. The first parameter, the
 * asker, is ignored throughout.
 */
export const createWorkspaceCommands = ({
  workspaceStore: store,
  roots,
}: Needs): Handlers<WorkspaceCommands & BootstrapCommands, unknown> => ({
  workspaceBootstrap: () => store.readWorkspaceState(),
  // An id that isn't text becomes an empty one here, whereas the next command hands the store the
  // missing value as it is.
  workspaceSetSelected: (_, id) => store.setSelectedWorkspace(textOf(id) ?? ""),
  workspaceSetRuntimeActive: (_, id) => store.setRuntimeActiveWorkspace(textOf(id)),
  workspaceCreate: (_, input) => store.createWorkspace(fieldsOf(input)),
  workspaceCreateRemote: (_, input) => store.createRemoteWorkspace(fieldsOf(input)),
  workspaceUpdateRemote: (_, input) => store.updateRemoteWorkspace(fieldsOf(input)),
  workspaceUpdateDisplayName: (_, input) => store.updateWorkspaceDisplayName(fieldsOf(input)),
  workspaceForget: (_, id) => store.forgetWorkspace(trimmedText(id)),
  workspaceExportConfig: (_, input) => store.exportConfig(fieldsOf(input)),
  workspaceImportConfig: (_, input) => store.importConfig(fieldsOf(input)),
  // The property doesn't shadow the import: the call inside reaches the imported function, not
  // this handler. It is the one command that bypasses the store, and the only use of `roots`.
  createProjectFolder: (_, name) => createProjectFolder({ homedir: roots.realHome, name }),
  resetOmbrelayState: () => store.resetOmbrelayState(),

  workspaceAddAuthorizedRoot: (_, input) => store.addAuthorizedRoot(fieldsOf(input)),
  workspaceOmbrelayRead: (_, input) =>
    store.readWorkspaceOmbrelayConfig(pathText(fieldsOf(input).workspacePath)),
  workspaceOmbrelayWrite(_, input) {
    const { workspacePath, config } = fieldsOf(input);
    // Only a null or missing config is replaced by the default record. An empty object is written
    // as it stands.
    const record = config ?? defaultWorkspaceOmbrelayConfig("");
    return store.writeWorkspaceOmbrelayConfig(pathText(workspacePath), record);
  },

  getDesktopBootstrapConfig: () => store.getDesktopBootstrapConfig(),
  debugDesktopBootstrapConfig: () => store.debugDesktopBootstrapConfig(),
  // A call without settings is meant to reach the store as an object without fields, where it
  // fails with "baseUrl is required".
  setDesktopBootstrapConfig: (_, settings) => store.setDesktopBootstrapConfig(fieldsOf(settings)),
  clearDesktopBootstrapConfig: () => store.clearDesktopBootstrapConfig(),
});
