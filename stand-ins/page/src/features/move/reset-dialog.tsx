/*
 * Asks for consent before the app's data is deleted, and lists the paths that would be emptied.
 * Both checkboxes live in one state object, which goes to the preview and to the reset alike, so
 * that the two work from the same choices. Ticking a box replaces that object, which changes the
 * key of the load. The reset can't be pressed while there is no preview value.
 */
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import { useLoad } from "../../app/hooks.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { ErrorText } from "../../ui/errors.tsx";

/**
 * The names must be keys of the choices state below, since they index it and are written back to
 * it. "as const" keeps them as literal types, without which that lookup would not type-check.
 */
const CHOICES = [
  { name: "preserveBootstrap", label: "Keep the organisation's server address" },
  { name: "deleteContent", label: "Also delete my skills, commands and instructions" },
] as const;

export function ResetDialog({ onClose }: { onClose(): void }) {
  const { nuke } = useApp().bridge;
  const [choices, setChoices] = useState({ preserveBootstrap: true, deleteContent: false });
  // The choices are a new object after each change, so their JSON text serves as the key: equal
  // choices give an equal string.
  const preview = useLoad(() => nuke.preview(choices), JSON.stringify(choices));
  return (
    <Dialog
      title="Reset the app"
      onClose={onClose}
      actions={
        <>
          <Button onClick={() => onClose()}>Cancel</Button>
          <Button look="danger" disabled={!preview.value} onClick={() => nuke.execute(choices)}>
            Reset and restart
          </Button>
        </>
      }
    >
      <div className="soft">
        Your chats, settings and sign-in are deleted for good. The logs stay, and your published
        pages stay online. This is what is emptied:
      </div>
      {preview.error ? <ErrorText error={preview.error} /> : null}
      {preview.value?.deletePaths.map((path) => (
        <div key={path} className="code small">
          {path}
        </div>
      ))}
      {CHOICES.map(({ name, label }) => (
        <label key={name} className="line">
          <input
            type="checkbox"
            checked={choices[name]}
            onChange={({ target }) => setChoices({ ...choices, [name]: target.checked })}
          />
          {label}
        </label>
      ))}
    </Dialog>
  );
}
