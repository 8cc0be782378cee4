// What the app tells its maker: the member's settings for it, and the page's own records.
import { isUsageRole, USAGE_ROLE_IDS } from "@ombrelay/types/usage-lists";
import ChartColumn from "lucide-react/icons/chart-column";
import { type ReactNode, useEffect, useState } from "react";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useLoad } from "../../app/hooks.ts";
import { useStore } from "../../app/store.ts";
import { recordUsage } from "../../clients/records.ts";
import { Switch } from "../../ui/button.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Row, Rows, Section } from "../../ui/layout.tsx";
import { recordFailure, recordOpened } from "./screens.ts";

/**
 * Connects the app's life to the server's records and gives the member the settings for them.
 * Records wraps the app as a gate and reports the member and each screen that opens, while the
 * window listeners set at the start report failures. Privacy reads both settings from the server
 * and reads them again after each change. Department keeps the chosen role in localStorage under a
 * key made from the member's sub, and Records sends that role again when the app next opens.
 */
const LEVELS = { off: "Nothing", errors: "Errors", performance: "Errors and speed" };

type Level = keyof typeof LEVELS;
/**
 * The level is what applies now, and the choice is the member's own. A null choice leaves it to
 * the organisation, which is why the select shows "As my organisation" for it.
 */
type Telemetry = { level: Level; choice: Level | null; setBy: "member" | "organisation" };
type Usage = { available: boolean; off: boolean; paused: boolean };

/**
 * The sub in the key keeps apart the answers of members who sign in on the same computer.
 */
const departmentKey = (sub: string) => `brivane.department.${sub}`;

export const reporting: Feature = {
  // Outside the sign-in's gate, so that it also sees a member who is signed out.
  order: 1,
  gates: [Records],
  // These listeners get what nothing else caught. The thrown value can be anything, so
  // recordFailure checks whether it is an Error.
  start(app) {
    window.addEventListener("error", ({ error }) => recordFailure(app, "error", error));
    window.addEventListener("unhandledrejection", ({ reason }) =>
      recordFailure(app, "error", reason),
    );
  },
  settingsSections: [{ id: "privacy", title: "Privacy", icon: ChartColumn, View: Privacy }],
};

/** Tells the server who the member is and which screens open. It hides nothing. */
function Records({ children }: { children: ReactNode }) {
  const app = useApp();
  const { server } = app;
  const signIn = useStore(app.account.signIn);
  const route = useStore(app.route);
  // Three cases matter below: undefined while the sign-in isn't known yet, null when nobody is
  // signed in, and the sub of a member. The ?? null keeps the second from looking like the first.
  const sub = signIn && (signIn.user?.sub ?? null);

  useEffect(() => recordUsage(server, "step", "app_opened"), [server]);
  useEffect(() => {
    // Without this a start would report the member as signed out before the sign-in is known.
    if (sub === undefined) return;
    // The role is null when this member has never chosen a department here.
    const person = sub ? { role: localStorage.getItem(departmentKey(sub)) } : { signedOut: true };
    server
      .ask("PUT /app/usage/person", person)
      .catch((error) => console.warn(`[brivane] usage: ${error}`));
  }, [server, sub]);
  // Waits for the sign-in, since the recorded route depends on it. A change of sub records the
  // screen again, because signing in turns "/signin" into the real screen.
  useEffect(() => {
    if (route && sub !== undefined) recordOpened(app);
  }, [app, route, sub]);
  return children;
}

function Privacy() {
  const { server, notices } = useApp();
  const load = useLoad(() =>
    Promise.all([server.ask<Telemetry>("GET /app/telemetry"), server.ask<Usage>("GET /app/usage")]),
  );
  // The reload comes after the server's answer, so the rows show what took effect and not just
  // what was asked for.
  const change = (route: `PUT /${string}`, body: object) =>
    server.ask(route, body).then(load.reload).catch(notices.fail);
  return (
    <Section title="Privacy">
      <Loaded load={load}>
        {([{ level, choice, setBy }, usage]) => (
          <Rows>
            <Row
              title="Reporting"
              description={`Now: ${LEVELS[level]}, set by ${setBy === "member" ? "you" : "your organisation"}. Your words and files are never reported.`}
            >
              <select
                aria-label="Reporting"
                value={choice ?? ""}
                onChange={({ target }) =>
                  change("PUT /app/telemetry", { choice: target.value || null })
                }
              >
                <option value="">As my organisation</option>
                {Object.entries(LEVELS).map(([value, title]) => (
                  <option key={value} value={value}>
                    {title}
                  </option>
                ))}
              </select>
            </Row>
            {usage.available && (
              <>
                <Row
                  title="Count what I use the app for"
                  description={
                    usage.paused
                      ? "Paused while nothing is reported."
                      : "Sums for your department, without your name."
                  }
                >
                  <Switch
                    label="Count what I use the app for"
                    checked={!usage.off}
                    onChange={(on) => change("PUT /app/usage", { off: !on })}
                  />
                </Row>
                <Department />
              </>
            )}
          </Rows>
        )}
      </Loaded>
    </Section>
  );
}

function Department() {
  const { server, account, notices } = useApp();
  // Must be the same key that Records reads, or the choice would be lost at the next start.
  const key = departmentKey(useStore(account.signIn)?.user?.sub ?? "");
  const [role, setRole] = useState(localStorage.getItem(key) ?? "");

  // The server comes first. If it fails, neither the stored role nor the state changes, so the
  // select stays at the old department and the notice tells why.
  async function choose(chosen: string) {
    await server.ask("PUT /app/usage/person", { role: chosen });
    localStorage.setItem(key, chosen);
    setRole(chosen);
    recordUsage(server, "role_answer", isUsageRole(chosen) ? chosen : "skipped");
  }

  return (
    <Row title="Department">
      <select
        aria-label="Department"
        value={role}
        onChange={({ target }) => choose(target.value).catch(notices.fail)}
      >
        <option value="">Not given</option>
        {USAGE_ROLE_IDS.map((id) => (
          <option key={id} value={id}>
            {id.charAt(0).toUpperCase() + id.slice(1)}
          </option>
        ))}
      </select>
    </Row>
  );
}
