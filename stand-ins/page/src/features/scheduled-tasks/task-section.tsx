// One task with its allowances and its latest runs.
import { isUnseen, type ListedTask, type ScheduledRun } from "@ombrelay/types/scheduled-tasks";
import Pencil from "lucide-react/icons/pencil";
import Play from "lucide-react/icons/play";
import Trash2 from "lucide-react/icons/trash";
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import { Button, IconButton, Switch } from "../../ui/button.tsx";
import { confirm } from "../../ui/dialog.tsx";
import { Badge, Chip, Row, Rows, Section } from "../../ui/layout.tsx";
import { editTask } from "./task-form.tsx";

/**
 * A task opens with 5 runs, and each press of "Show older runs" adds 50: 5, then 55, then 105.
 * With 12 runs, one press shows them all, since `slice` stops at the end of the list, and the
 * button goes because 12 is not above 55.
 */
const RUNS_AT_FIRST = 5;
const RUNS_MORE = 50;

/**
 * RunRow takes `word` and `tone` straight from here with no fallback, so a run status without an
 * entry would throw while the row renders. `as const` keeps the tones as literal types for Badge.
 */
const STATUSES = {
  running: { word: "Running", tone: undefined },
  completed: { word: "Completed", tone: "good" },
  needs_permission: { word: "Needs permission", tone: "warning" },
  failed: { word: "Failed", tone: "danger" },
  stopped: { word: "Stopped", tone: undefined },
} as const;

/**
 * The keys are the values of `missed.reason`; the sentence becomes the description of the "Missed"
 * row.
 */
const MISSED = {
  app_closed: "The app was closed, the computer was asleep, or you were signed out.",
  previous_run_running: "The run before it was still going.",
};

/**
 * The template type lets the compiler refuse a route without one of these three methods, a space
 * and a leading slash. The promise settles after the task's reload, not merely after the server's
 * answer.
 */
export type Send = (
  route: `${"POST" | "PATCH" | "DELETE"} /${string}`,
  body?: object,
) => Promise<void>;

const timeOf = (instant: number) =>
  new Date(instant).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });

/** For these two codes the server stores only the folder's name, or the agent's question. */
function failureOf({ failureCode, failure }: ScheduledRun) {
  // With the code `folder_missing` and the failure `notes`, the row reads: The folder "notes"
  // can't be found. Under other codes than these two, `failure` is shown as it came.
  if (failureCode === "folder_missing") return `The folder "${failure}" can't be found.`;
  return failureCode === "asked" ? `It stopped to ask: ${failure}` : failure;
}

const permissionWords = (permission: string, patterns: string[]) =>
  permission === "external_directory"
    ? `the folder ${patterns.map((pattern) => pattern.replace(/(?<=.)\/\*$/, "")).join(", ")}`
    : `${permission}: ${patterns.join(", ")}`;

/**
 * The task lives with the parent, and only the number of shown runs is kept here. A change goes to
 * the server through `send`, then `reload` brings new props, so the switch follows `task.enabled`
 * and not the click itself.
 */
export function TaskSection({ task, reload }: { task: ListedTask; reload(): Promise<void> }) {
  const app = useApp();
  const { name, nextRun, missed, runs, allowedPermissions } = task;
  const [shown, setShown] = useState(RUNS_AT_FIRST);
  const path = `/scheduled-tasks/${task.id}` as const;
  // The reload runs only once the server has accepted the request. A refusal skips it and rejects,
  // and that rejection is the caller's to handle.
  const send: Send = (route, body) => app.server.ask(route, body).then(reload);
  // The switch and the chips use this instead of `send`, because it turns a rejection into a
  // notice itself.
  const change = (body: object) => send(`PATCH ${path}`, body).catch(app.notices.fail);

  // Cancelling the dialog leaves everything as it was. The steps after it are a chain: a refused
  // delete rejects, and then neither the task nor the chat list is fetched again.
  async function remove() {
    const text = "Its runs are deleted too. Their chats stay.";
    const ask = { title: `Delete ${name}?`, text, action: "Delete", danger: true };
    if (!(await confirm(app, ask))) return;
    await send(`DELETE ${path}`);
    await app.chats.refresh();
  }

  const actions = (
    <>
      <Button icon={Play} onClick={() => send(`POST ${path}/run`)}>
        Run now
      </Button>
      <IconButton
        icon={Pencil}
        label={`Edit ${name}`}
        onClick={() => editTask(app, task).then(reload)}
      />
      <IconButton icon={Trash2} label={`Delete ${name}`} onClick={remove} />
      <Switch
        label={`${name} is on`}
        checked={task.enabled}
        onChange={(enabled) => change({ enabled })}
      />
    </>
  );
  return (
    <Section
      title={name}
      description={nextRun ? `Next run: ${timeOf(nextRun)}` : "Runs only when you start it"}
      actions={actions}
    >
      <p className="clip">{task.prompt}</p>
      {allowedPermissions.length > 0 && (
        <div className="line wrap">
          {allowedPermissions.map((allowed) => {
            // An allowance holds one pattern, while a run can ask for several at once, hence the
            // array around it.
            const label = permissionWords(allowed.permission, [allowed.pattern]);
            // The server is sent the whole list that remains, not the one removed: taking the
            // second of three away sends the first and the third. Comparing by identity works
            // because `allowed` comes from this same array.
            const others = allowedPermissions.filter((one) => one !== allowed);
            return (
              <Chip
                key={label}
                label={label}
                hint={label}
                onRemove={() => change({ allowedPermissions: others })}
              />
            );
          })}
        </div>
      )}
      {(missed || runs.length > 0) && (
        <Rows>
          {missed && (
            <Row title={`Missed ${timeOf(missed.at)}`} description={MISSED[missed.reason]}>
              <Button onClick={() => send(`POST ${path}/dismiss-missed`)}>Dismiss</Button>
            </Row>
          )}
          {runs.slice(0, shown).map((run) => (
            <RunRow key={run.id} run={run} isNewest={run === runs[0]} send={send} />
          ))}
        </Rows>
      )}
      {runs.length > shown && (
        <Button look="quiet" onClick={() => setShown(shown + RUNS_MORE)}>
          Show older runs
        </Button>
      )}
    </Section>
  );
}

/**
 * `isNewest` decides whether the row offers Allow and Run again; older runs can only be opened or
 * marked as seen.
 */
type RunProps = { run: ScheduledRun; isNewest: boolean; send: Send };

export function RunRow({ run, isNewest, send }: RunProps) {
  const { openChat, place, route } = useApp();
  const { workspaceId: projectId, sessionId: chatId, needed, status } = run;
  const path = `/scheduled-task-runs/${run.id}` as const;
  const { word, tone } = STATUSES[status];
  // The run is marked as seen only after the allowance went through. Both requests go through
  // `send`, so the task is reloaded twice. The body carries the variant: empty for a plain Allow,
  // `scope` for the folder, `runAgain` to start it anew.
  const allow = (body: object) =>
    send(`POST ${path}/allow`, body).then(() => send(`POST ${path}/seen`));
  // When nothing is needed this holds no text, and the `??` in the description falls through to
  // `failureOf`.
  const asked = needed && `It asked for ${permissionWords(needed.permission, needed.patterns)}`;
  // The task's screen leaves the place as it was.
  const isInItsChat = route.get().screen === "session" && chatId === place.get().chatId;
  // This is tested for truth only. Both ids must be present, since `openChat` needs the pair, and
  // the chat must neither be deleted nor be the one on screen.
  const hasChat = projectId && chatId && !run.chatDeleted && !isInItsChat;
  // A run whose chat is on screen isn't called new, even if the server still has it as unseen.
  // Such a row shows neither "Open chat" nor "Mark as seen".
  const isNew = isUnseen(run) && !isInItsChat;

  return (
    <Row
      title={
        <span className="line wrap">
          {timeOf(run.startedAt)} <Badge tone={tone}>{word}</Badge>
          {isNew && <Badge>New</Badge>}
        </span>
      }
      description={asked ?? failureOf(run)}
    >
      {isNewest && needed && <Button onClick={() => allow({})}>Allow</Button>}
      {isNewest && needed?.metadata?.folder && (
        <Button onClick={() => allow({ scope: "folder" })}>Allow its folder</Button>
      )}
      {isNewest && needed && (
        <Button look="primary" onClick={() => allow({ runAgain: true })}>
          Allow and run again
        </Button>
      )}
      {isNewest && (status === "failed" || status === "stopped") && (
        <Button onClick={() => send(`POST ${path}/run-again`)}>Run again</Button>
      )}
      {hasChat ? (
        <Button
          onClick={() => send(`POST ${path}/seen`).then(() => openChat({ projectId, chatId }))}
        >
          Open chat
        </Button>
      ) : (
        isNew && <Button onClick={() => send(`POST ${path}/seen`)}>Mark as seen</Button>
      )}
    </Row>
  );
}
