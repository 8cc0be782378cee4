// The dialog that makes or edits a task.
import { parseSchedule, type Schedule } from "@ombrelay/types/schedule";
import type { ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { useState } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import { useStore } from "../../app/store.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { Field } from "../../ui/layout.tsx";

/**
 * The form keeps its values in the inputs themselves, and save reads them from the FormData when
 * the dialog submits. ScheduleFields holds just the kind in state, because that decides which
 * inputs exist. On saving, scheduleIn turns the flat values into a schedule and has parseSchedule
 * check it, and only then does the task go to the server. The dialog closes after the server has
 * accepted it, which resolves editTask, so that a caller can reload its list.
 */
const KINDS = {
  daily: "Every day",
  weekdays: "On weekdays",
  weekly: "Every week",
  monthly: "Every month",
  hourly: "Every hour",
};
/**
 * The place in this list is the day's number, with Sunday as 0, and the name is also the name of
 * the day's tick box. Changing the order changes what a saved number means.
 */
const WEEKDAYS = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];

/** Resolves when the dialog has closed. */
export async function editTask(app: App, task?: ScheduledTask): Promise<void> {
  // The models must be there before the form mounts, because the select applies its default value
  // only then.
  if (app.account.models.get().length === 0) await app.account.refreshModels();
  await app.dialogs.show((close) => <TaskForm task={task} close={() => close()} />);
}

function TaskForm({ task, close }: { task: ScheduledTask | undefined; close(): void }) {
  const { server, projects, account, notices } = useApp();
  // The chat folder is left out because "No project" stands for it.
  const folders = useStore(projects.list).filter(({ isChatFolder }) => !isChatFolder);
  const models = useStore(account.models).map(({ id }) => id);

  async function save(values: FormData) {
    const folder = values.get("folder");
    // Without a project the chat folder must exist before the task is saved.
    if (!folder) await projects.ensureChatFolder();
    // The browser leaves an unticked box out of the FormData, so has() below gives true or false
    // for it. A bad schedule throws while this body is built, before any request goes out.
    await server.ask(task ? `PATCH /scheduled-tasks/${task.id}` : "POST /scheduled-tasks", {
      name: values.get("name"),
      prompt: values.get("prompt"),
      folder,
      model: { providerID: "brivane", modelID: values.get("model") },
      schedule: scheduleIn(values, task?.schedule?.timezone),
      allowEverything: values.has("allowEverything"),
      notifyOnComplete: values.has("notifyOnComplete"),
    });
    // Reached only on success. After a failure the form stays open with what was typed.
    close();
  }

  return (
    <Dialog
      title={task ? "Edit task" : "New task"}
      wide
      onClose={close}
      onSubmit={(values) => save(values).catch(notices.fail)}
      actions={
        <>
          <Button onClick={close}>Cancel</Button>
          <Button type="submit" look="primary">
            Save
          </Button>
        </>
      }
    >
      <Field label="Name">
        <input name="name" required maxLength={120} defaultValue={task?.name} />
      </Field>
      <Field label="Prompt">
        <textarea name="prompt" required rows={3} defaultValue={task?.prompt} />
      </Field>
      <div className="line">
        <Field label="Project">
          <select name="folder" defaultValue={(task ? task.folder : projects.usual()?.id) ?? ""}>
            <option value="">No project</option>
            {folders.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </select>
        </Field>
        <Field label="Model">
          <select name="model" defaultValue={task?.model.modelID}>
            {models.map((id) => (
              <option key={id}>{id}</option>
            ))}
          </select>
        </Field>
      </div>
      <ScheduleFields schedule={task?.schedule} />
      <Tick
        name="allowEverything"
        label="Allow everything without asking"
        on={task?.allowEverything}
      />
      <Tick
        name="notifyOnComplete"
        label="Notify me when a run is done"
        on={task?.notifyOnComplete ?? true}
      />
    </Dialog>
  );
}

function ScheduleFields({ schedule }: { schedule: Schedule | null | undefined }) {
  // A task being edited starts with its own kind, a new one with "daily".
  const [kind, setKind] = useState<string>(schedule?.kind ?? "daily");
  const usual = { time: "08:00", minute: 0, from: 9, to: 17, days: [1, 2, 3, 4, 5], dates: [1] };
  // The task's own values win, and the usual ones fill what its schedule lacks. A schedule without
  // dates thus starts at 1 when switched to monthly. Spreading null or undefined adds nothing, so
  // a new task gets all the usual values.
  const shown = { ...usual, ...schedule };
  // These limits hold for each input alone, and the browser checks them before the form submits.
  const number = (name: "minute" | "from" | "to", label: string, max: number) => (
    <Field label={label}>
      <input name={name} type="number" required min={0} max={max} defaultValue={shown[name]} />
    </Field>
  );
  return (
    <>
      <div className="line wrap">
        <Field label="Repeats">
          <select name="kind" value={kind} onChange={({ target }) => setKind(target.value)}>
            {Object.entries(KINDS).map(([value, words]) => (
              <option key={value} value={value}>
                {words}
              </option>
            ))}
          </select>
        </Field>
        {kind === "hourly" ? (
          <>
            {number("minute", "At minute", 59)}
            {number("from", "First hour", 23)}
            {number("to", "Last hour", 23)}
          </>
        ) : (
          <Field label="Time">
            <input name="time" type="time" required defaultValue={shown.time} />
          </Field>
        )}
        {kind === "monthly" && (
          <Field label="Dates, such as 1, 15, last">
            <input name="dates" required defaultValue={shown.dates.join(", ")} />
          </Field>
        )}
      </div>
      {(kind === "hourly" || kind === "weekly") && (
        <div className="line wrap" style={{ columnGap: 18 }}>
          {WEEKDAYS.map((name, day) => (
            <Tick key={name} name={name} label={name} on={shown.days.includes(day)} />
          ))}
        </div>
      )}
    </>
  );
}

/**
 * The box keeps its own state, and "on" counts only when it mounts. Its name is the key under
 * which save or scheduleIn looks for it.
 */
const Tick = ({ name, label, on }: { name: string; label: string; on: boolean | undefined }) => (
  <label className="line">
    <input type="checkbox" name={name} defaultChecked={on} />
    {label}
  </label>
);

/**
 * The default applies when no timezone is passed, as with a new task, which takes the computer's.
 * An edited task keeps its own, so editing it while travelling doesn't shift its hours.
 */
function scheduleIn(
  values: FormData,
  timezone = new Intl.DateTimeFormat().resolvedOptions().timeZone,
) {
  // Splits at spaces and commas alike: "1, 15, last" gives three words and below becomes [1, 15,
  // "last"]. Inputs that the chosen kind doesn't show are missing from the form, so for a daily
  // task get() gives null, the minute becomes 0 and the dates [NaN].
  const dates = String(values.get("dates"))
    .split(/[\s,]+/)
    .filter(Boolean);
  const schedule = parseSchedule({
    kind: values.get("kind"),
    time: values.get("time"),
    minute: Number(values.get("minute")),
    from: Number(values.get("from")),
    to: Number(values.get("to")),
    days: WEEKDAYS.flatMap((name, day) => (values.has(name) ? day : [])),
    dates: dates.map((date) => (date === "last" ? date : Number(date))),
    timezone,
  });
  // The message reaches the member as a notice, through the catch at the dialog's onSubmit.
  if (!schedule)
    throw new Error("This schedule has no valid time. Check its days, dates and hours.");
  return schedule;
}
