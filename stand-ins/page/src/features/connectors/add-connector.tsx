/*
 * Asks for a new connector in a dialog and turns the answer into an entry for the configuration.
 * The form's fields are read by their `name`, so those must match the ones `askForConnector` looks
 * up. `entryOf` then decides between a remote address and a local command.
 */
import type { App } from "../../app/app.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { Field } from "../../ui/layout.tsx";

/** Resolves to the name and the entry of a new connector, or undefined when the member cancels. */
export async function askForConnector(app: App) {
  const values = await app.dialogs.show<FormData>((close) => (
    <Dialog
      title="Add a connector"
      onClose={close}
      onSubmit={close}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button type="submit" look="primary">
            Add
          </Button>
        </>
      }
    >
      <Field label="Name">
        <input
          name="name"
          required
          pattern="\w[\w\-]*"
          title="Letters, digits, - and _, such as my-notes"
        />
      </Field>
      <Field label="Address or command">
        <input name="target" required />
      </Field>
    </Dialog>
  ));
  const text = (field: string) => String(values?.get(field)).trim();
  // The check comes first because `text` would turn missing values into the word "undefined".
  return values && { name: text("name"), config: entryOf(text("target")) };
}

/** Double quotes keep an argument with spaces together. */
function entryOf(target: string) {
  // Only a written-out scheme makes an address: `example.com/mcp` would be taken for a command.
  if (/^https?:\/\//i.test(target)) return { type: "remote", url: target, enabled: true };
  // `npx "my notes" -y` gives `npx`, `my notes` and `-y`. An empty pair of quotes gives an empty
  // argument, as `??` falls back only when the group didn't take part.
  const command = [...target.matchAll(/"([^"]*)"|\S+/g)].map(([word, quoted]) => quoted ?? word);
  return { type: "local", command, enabled: true };
}
