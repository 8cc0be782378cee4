// The window from the outside in: the start, the features' gates, then the app itself.
import "./frame.css";
import { type ReactNode, useEffect } from "react";
import { useApp } from "../app/context.ts";
import { useRepeat } from "../app/hooks.ts";
import { useStore } from "../app/store.ts";
import { Button } from "../ui/button.tsx";
import { Boundary } from "../ui/errors.tsx";
import { Empty } from "../ui/layout.tsx";
import { Notices } from "../ui/notices.tsx";
import { Panel } from "./panel.tsx";
import { Screen } from "./screen.tsx";
import { Sidebar } from "./sidebar.tsx";
import { StartupGate } from "./startup-gate.tsx";

const PROJECTS_EVERY_MS = 30_000;

export function Root() {
  // The first gate ends up outermost, because `reduceRight` wraps from the inside out: `Frame`
  // goes into the last feature's gate, that into `Connected`, and that into `StartupGate`. So
  // `Connected` mounts, and starts its requests, only when startup lets its children through. The
  // dialogs stand outside and show even while a gate holds the rest back.
  const gates = [StartupGate, Connected, ...useApp().slot("gates")];
  return (
    <>
      <Boundary>
        {gates.reduceRight<ReactNode>(
          (inside, Gate) => (
            <Gate key={Gate.name}>{inside}</Gate>
          ),
          <Frame />,
        )}
      </Boundary>
      <Dialogs />
    </>
  );
}

/** Keeps the projects and their chats current. */
function Connected({ children }: { children: ReactNode }) {
  const { events, projects } = useApp();
  const list = useStore(projects.list);
  useRepeat(projects.refresh, PROJECTS_EVERY_MS);
  // A new stream makes everything be read anew, which a changed list needs too.
  useEffect(() => {
    // With no projects there is nothing to follow. Once the list changes, the cleanup aborts the
    // old stream before the next one starts.
    if (list.length === 0) return;
    const stop = new AbortController();
    void events.follow(stop.signal);
    return () => stop.abort();
  }, [events, list]);
  // Drawn at once, without waiting for the projects or the stream.
  return children;
}

function Frame() {
  const app = useApp();
  const { screen } = useStore(app.route);
  // An unknown name in the route falls back to a screen with a way out. The boundary below is
  // keyed by the name, so a screen that failed doesn't leave its error on the next one.
  const View = app.slot("screens").find(({ name }) => name === screen)?.View ?? UnknownScreen;
  return (
    <div className="frame">
      <Sidebar />
      <main className="main">
        <Boundary key={screen}>
          <View />
        </Boundary>
      </main>
      <Panel />
      {app.slot("duties").map((useDuty, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <Duty key={at} useDuty={useDuty} />
      ))}
    </div>
  );
}

/**
 * Gives each feature's hook a component of its own, so its state changes redraw this empty
 * component and not the whole frame.
 */
function Duty({ useDuty }: { useDuty(): void }) {
  useDuty();
  return null;
}

function UnknownScreen() {
  const { navigate } = useApp();
  return (
    <Screen title="">
      <Empty>
        There is no such screen.
        <Button onClick={() => navigate("/?new=1")}>New chat</Button>
      </Empty>
    </Screen>
  );
}

function Dialogs() {
  const shown = useStore(useApp().dialogs.shown);
  // A modal dialog covers the page and makes it inert, so `Dialog` draws its own notices. These
  // serve when none is open.
  if (shown.length === 0) return <Notices />;
  return shown.map(({ id, element }) => <Boundary key={id}>{element}</Boundary>);
}
