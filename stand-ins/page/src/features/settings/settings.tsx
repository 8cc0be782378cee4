// The settings screen. Its sections come from the features.
import "./settings.css";
import Settings from "lucide-react/icons/settings";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { settingsPath } from "../../app/routes.ts";
import { useStore } from "../../app/store.ts";
import { Screen } from "../../frame/screen.tsx";
import { NavItem } from "../../ui/button.tsx";
import { Boundary } from "../../ui/errors.tsx";

export const settings: Feature = {
  order: 90,
  screens: [{ name: "settings", View: SettingsScreen }],
  sidebarFooter: [SettingsEntry],
  actions: [
    {
      id: "settings.panel.open",
      title: "Settings",
      icon: Settings,
      // Without `panel` the screen opens with no section named, and SettingsScreen picks the
      // first. An unknown `panel` throws before navigating, and the message lists the ids that
      // would do.
      run(app, { panel }) {
        const ids = app.slot("settingsSections").map(({ id }) => id);
        const section = ids.find((id) => id === panel);
        if (panel !== undefined && !section)
          throw new Error(`"panel" must be one of: ${ids.join(", ")}.`);
        app.navigate(settingsPath(section));
      },
    },
  ],
};

function SettingsEntry() {
  const { route, navigate } = useApp();
  const isShown = useStore(route).screen === "settings";
  return (
    <NavItem icon={Settings} current={isShown} onClick={() => navigate(settingsPath())}>
      Settings
    </NavItem>
  );
}

/**
 * The chosen section lives in the route's query, not in component state. The menu entries and the
 * `settings.panel.open` action therefore switch sections the same way, by navigating.
 */
function SettingsScreen() {
  const { route, navigate, slot } = useApp();
  const asked = useStore(route).query.get("section");
  const sections = slot("settingsSections");
  // A missing or unknown `section` falls back to the first one. The `!` relies on at least one
  // feature giving a section.
  const shown = sections.find(({ id }) => id === asked) ?? sections[0]!;
  // The boundary is keyed by the section's id, so changing sections mounts a new one, and an error
  // caught in one section doesn't stay up in the next.
  return (
    <Screen title="Settings" bare>
      <div className="settings">
        <nav aria-label="Settings sections">
          {sections.map(({ id, title, icon }) => (
            <NavItem
              key={id}
              icon={icon}
              current={id === shown.id}
              onClick={() => navigate(settingsPath(id))}
            >
              {title}
            </NavItem>
          ))}
        </nav>
        <div className="scroller">
          <div className="column">
            <Boundary key={shown.id}>
              <shown.View />
            </Boundary>
          </div>
        </div>
      </div>
    </Screen>
  );
}
