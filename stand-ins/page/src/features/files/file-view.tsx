// One file of a project. Text can be edited; any other file opens in the member's own program.
import ExternalLink from "lucide-react/icons/external-link";
import File from "lucide-react/icons/file";
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import { useLoad } from "../../app/hooks.ts";
import type { PanelTab } from "../../app/panel.ts";
import { toFailure } from "../../clients/failure.ts";
import { Slot } from "../../frame/slot.tsx";
import { Button } from "../../ui/button.tsx";
import { ErrorText, Loaded } from "../../ui/errors.tsx";
import { Empty } from "../../ui/layout.tsx";
import { type ProjectFile, useRefresh } from "./file-tabs.ts";

type Text = { content: string; editable: boolean; updatedAt: number };
/** The member's unsaved text, and the version of the file that it began from. */
type Edit = { content: string; base: Text };

export function FileView({ tab, shown }: { tab: PanelTab; shown: boolean }) {
  // The cast holds because `openFile` puts a `ProjectFile` into the data of each "file" tab it
  // opens.
  const file = tab.data as ProjectFile;
  return (
    <>
      <div className="file-rows line wrap">
        <Slot views={useApp().slot("fileRows")} props={{ ...file, shown }} />
      </div>
      <FileContent file={file} shown={shown} />
    </>
  );
}

/**
 * The edit is kept here, above `Editor`, because it also decides what is shown: with unsaved text
 * the editor stays even when the load has no value.
 */
function FileContent({ file, shown }: { file: ProjectFile; shown: boolean }) {
  const { server } = useApp();
  const route = `GET /files/content?path=${encodeURIComponent(file.path)}` as const;
  const load = useLoad(() =>
    server.askIn<Text>(file.projectId, route).catch((error) => {
      // These two codes mean that the file can't be shown as text, which is an answer and not a
      // failure. They load as null, which leads to `OtherFile`; any other error is thrown on to
      // the load.
      if (["invalid_path", "file_too_large"].includes(toFailure(error).code ?? "")) return null;
      throw error;
    }),
  );
  const [edit, setEdit] = useState<Edit>();
  useRefresh(shown, load.reload);
  const editor = (text: Text) => (
    <Editor file={file} text={text} edit={edit} setEdit={setEdit} reload={load.reload} />
  );
  // Unsaved text stays on screen also when the file can no longer be loaded.
  if (edit && !load.value) return editor(edit.base);
  if (load.value) return editor(load.value);
  // With no edit and no text, what is left is a load under way, a failed one, or the null from
  // above.
  return <Loaded load={load}>{() => <OtherFile {...file} />}</Loaded>;
}

type EditorProps = {
  file: ProjectFile;
  text: Text;
  edit: Edit | undefined;
  /**
   * It takes a function so that a change is worked out from the newest edit, not from the one a
   * slow save began with.
   */
  setEdit(change: (edit: Edit | undefined) => Edit | undefined): void;
  reload(): Promise<void>;
};

/**
 * The text area shows the edit if there is one, otherwise the loaded text, so a reload after an
 * agent's turn doesn't overwrite what the member types. The first change records the loaded text
 * as its base and later changes keep that base, which lets a save tell the server which version
 * the edit began from.
 */
function Editor({ file: { projectId, path }, text, edit, setEdit, reload }: EditorProps) {
  const { server } = useApp();
  const [hasConflict, setConflict] = useState(false);

  // Sends the edit with the time of its base version. A "conflict" answer keeps the edit and shows
  // the button that saves again with `force`; any other error is thrown to the caller.
  async function save(force: boolean) {
    if (!edit) return;
    // A text area turns every line ending into "\n".
    const isCrLf = edit.base.content.includes("\r\n");
    // One "\r\n" in the base is enough to convert all line endings. With a base of "a\r\nb", an
    // edit to "a\nbc" is sent as "a\r\nbc".
    const content = isCrLf ? edit.content.replaceAll("\n", "\r\n") : edit.content;
    const body = { path, content, baseUpdatedAt: edit.base.updatedAt, force };
    try {
      const { updatedAt } = await server.askIn<Text>(projectId, "POST /files/content", body);
      // The reload comes before the edit is dropped, since the text area would otherwise fall back
      // to the old text for a moment.
      await reload();
      // What the member typed meanwhile stays, as an edit of the saved version.
      const base = { ...edit.base, content, updatedAt };
      // Every change makes a new object, so an edit that is no longer the same one was typed into
      // during the save. It gets the new `updatedAt`, without which the next save would still name
      // the version from before this one.
      setEdit((now) => (now && now !== edit ? { ...now, base } : undefined));
      setConflict(false);
    } catch (error) {
      if (toFailure(error).code !== "conflict") throw error;
      setConflict(true);
    }
  }

  async function discard() {
    await reload();
    setEdit(() => undefined);
    setConflict(false);
  }

  return (
    <div className="files-view file-editor">
      <div className="line">
        <span className="grow clip soft small">
          {text.editable ? path : `${path} is not UTF-8 text, so it can't be edited here.`}
        </span>
        {edit && <Button onClick={discard}>Discard my changes</Button>}
        <Button look="primary" disabled={!edit} onClick={() => save(false)}>
          Save
        </Button>
      </div>
      {hasConflict && (
        <div className="line">
          <div className="grow">
            <ErrorText error="Not saved: the file has changed since you began to edit it." />
          </div>
          <Button look="danger" onClick={() => save(true)}>
            Replace it
          </Button>
        </div>
      )}
      <textarea
        aria-label={`Text of ${path}`}
        spellCheck={false}
        readOnly={!text.editable}
        value={edit?.content ?? text.content}
        onChange={({ target: { value } }) =>
          setEdit((now) => ({ content: value, base: now?.base ?? text }))
        }
      />
    </div>
  );
}

function OtherFile({ projectId, path }: ProjectFile) {
  const { bridge, projects } = useApp();
  // The desktop call answers with a text when it couldn't open the file, and that text becomes the
  // error.
  async function open() {
    const problem = await bridge.invokeDesktop(
      "__openPath",
      `${projects.find(projectId)?.path}/${path}`,
    );
    if (problem) throw new Error(problem);
  }
  return (
    <Empty icon={File}>
      {path} can't be shown here.
      <Button icon={ExternalLink} onClick={open}>
        Open in its own program
      </Button>
    </Empty>
  );
}
