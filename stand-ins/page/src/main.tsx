// Puts the page together and shows it.
import "./ui/theme.css";
import "./ui/ui.css";
import { BRIDGE_GLOBAL, type DesktopBridge } from "@ombrelay/types/desktop/bridge";
import { createRoot } from "react-dom/client";
import { createApp } from "./app/app.ts";
import { AppContext } from "./app/context.ts";
import * as features from "./features/index.ts";
import { recordFailure } from "./features/reporting/screens.ts";
import { Root } from "./frame/root.tsx";
import { Splash } from "./ui/layout.tsx";

const container = document.getElementById("root")!;
/**
 * Undefined in an ordinary browser, where no desktop shell has set the global.
 */
const bridge = Reflect.get(window, BRIDGE_GLOBAL) as DesktopBridge | undefined;

if (bridge) {
  const app = createApp({ bridge, features: Object.values(features) });
  // Added before `start`, so that a promise rejected during the start is also shown as a notice.
  window.addEventListener("unhandledrejection", ({ reason }) => app.notices.fail(reason));
  app.start();
  // React calls `onCaughtError` for errors that a `Boundary` has caught, so a crash is recorded
  // although the rest of the page goes on.
  createRoot(container, { onCaughtError: (error) => recordFailure(app, "crash", error) }).render(
    <AppContext value={app}>
      <Root />
    </AppContext>,
  );
} else {
  createRoot(container).render(<Splash title="This page works only inside the app's window." />);
}
