// Lets test automation answer the pickers in place of a person, and see what the page asked for.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textsIn } from "@ombrelay/foundation/values/texts";
import type { SurfaceProbeCommands } from "@ombrelay/types/desktop/pickers";
import type { Handlers } from "../bridge/handlers.ts";

export type SurfaceProbes = ReturnType<typeof createSurfaceProbes>;

/** Made only in a run that has the eval probes on. A queued answer is used once. */
export function createSurfaceProbes() {
  const revealedPaths: string[] = [];
  const attachPickerFolders: string[] = [];
  let folderPickerCalls = 0;
  let nextFolders: string[] | "cancelled" | null = null;
  let nextFiles: string[] | null = null;

  const commands: Handlers<SurfaceProbeCommands, unknown> = {
    __evalRevealedPaths: () => [...revealedPaths],
    __evalAttachPickerFolders: () => [...attachPickerFolders],
    __evalPickDirectoryCalls: () => folderPickerCalls,
    __evalPickDirectory(_event, folders) {
      nextFolders = fieldsOf(folders).cancelled === true ? "cancelled" : pathsOf(folders);
      return nextFolders === "cancelled" ? null : nextFolders;
    },
    __evalPickFile(_event, files) {
      nextFiles = pathsOf(files);
      return nextFiles;
    },
  };

  return {
    commands,
    noteRevealed: (path: string) => void revealedPaths.push(path),
    noteAttachPickerFolder: (folder: string) => void attachPickerFolders.push(folder),
    /** Counts one call of the folder picker and returns its queued answer, if there is one. */
    takeFolders() {
      folderPickerCalls += 1;
      const answer = nextFolders;
      nextFolders = null;
      return answer;
    },
    /** The queued answer of a file picker, if there is one. */
    takeFiles() {
      const answer = nextFiles;
      nextFiles = null;
      return answer;
    },
  };
}

function pathsOf(given: unknown): string[] | null {
  const paths = textsIn([given].flat()).map((path) => path.trim());
  return paths.length > 0 ? paths : null;
}
