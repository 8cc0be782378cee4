// The settings that belong to no other feature.
import { LANGUAGE_NAMES } from "@ombrelay/types/languages";
import SlidersHorizontal from "lucide-react/icons/sliders-horizontal";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useLoad } from "../../app/hooks.ts";
import { useStore } from "../../app/store.ts";
import { openLogFolder } from "../../clients/log-folder.ts";
import { Button } from "../../ui/button.tsx";
import { ErrorText } from "../../ui/errors.tsx";
import { Row, Rows, Section } from "../../ui/layout.tsx";

export const general: Feature = {
  order: 0,
  settingsSections: [{ id: "general", title: "General", icon: SlidersHorizontal, View: General }],
};

function General() {
  const { bridge, appearance } = useApp();
  // The select shows the store's theme and writes straight back to it, so there is no second copy
  // of the choice to keep in step.
  const theme = useStore(appearance.theme);
  // The version row stays blank while this has no value; the rest of the section doesn't wait for
  // it.
  const build = useLoad(() => bridge.invokeDesktop("appBuildInfo"));
  return (
    <>
      <Section title="General">
        <Rows>
          <Row title="Appearance">
            <select
              aria-label="Appearance"
              value={theme}
              onChange={({ target }) => appearance.theme.set(target.value as typeof theme)}
            >
              <option value="system">As the system</option>
              <option value="light">Light</option>
              <option value="dark">Dark</option>
            </select>
          </Row>
          <Row
            title="Language"
            description="The agent answers in it. This window stays in English."
          >
            <LanguageChoice />
          </Row>
        </Rows>
      </Section>
      <Section title="About">
        <Rows>
          <Row title="Version">
            <span className="soft">{build.value?.version}</span>
          </Row>
          <Row title="Log" description="What the app did, for when something goes wrong.">
            <Button onClick={() => openLogFolder(bridge)}>Open log folder</Button>
          </Row>
        </Rows>
      </Section>
    </>
  );
}

/**
 * The server stores a language tag, or null when the agent should follow the member's own writing.
 * A select can only hold strings, so null is shown as "" and "" is turned back into null when
 * chosen.
 */
function LanguageChoice() {
  const { server, engineReloads, notices } = useApp();
  const { value, error, reload } = useLoad(() =>
    server.ask<{ locale: string | null }>("GET /app/locale"),
  );
  // A failed load replaces the select, as there is no known choice to show.
  if (error) return <ErrorText error={error} />;

  // The order matters: the choice is stored, then read back so that the select shows what the
  // server holds, and only then is an engine reload requested. Choosing what was already set gives
  // `changed` as false and requests no reload.
  async function choose(locale: string | null) {
    const { changed } = await server.ask<{ changed: boolean }>("PUT /app/locale", { locale });
    await reload();
    if (changed) await engineReloads.request();
  }

  return (
    <select
      aria-label="Language"
      disabled={!value}
      value={value?.locale ?? ""}
      onChange={({ target }) => choose(target.value || null).catch(notices.fail)}
    >
      <option value="">As I write</option>
      {Object.entries(LANGUAGE_NAMES).map(([tag, name]) => (
        <option key={tag} value={tag}>
          {name}
        </option>
      ))}
    </select>
  );
}
