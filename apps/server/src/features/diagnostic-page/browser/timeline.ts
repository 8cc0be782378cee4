// The strip over the chat: whether a run goes on, and its last checkpoints.
import { byId, make, show } from "./elements.ts";

const MOST_CHECKPOINTS = 80;

export function addCheckpoint(label: string, detail = ""): void {
  const list = byId("checkpoints");
  const time = make("time", "", new Date().toLocaleTimeString());
  list.append(make("li", "", make("span", "code", label), time, make("span", "detail", detail)));
  if (list.childElementCount > MOST_CHECKPOINTS) list.firstElementChild?.remove();
  list.scrollTop = list.scrollHeight;
}

export const clearTimeline = (): void => byId("checkpoints").replaceChildren();

export const showRun = (state: "running" | "idle"): void =>
  show("run", state, state === "running" ? "good" : "neutral");
