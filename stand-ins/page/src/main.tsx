// Puts the page together and shows it.
import "./ui/theme.css";
import "./ui/ui.css";
import { BRIDGE_GLOBAL, type DesktopBridge } from "@ombrelay/types/desktop/bridge";
import { createRoot } from "react-dom/client";
import { createApp } from "./app/app.ts";
import { AppContext } from "./app/context.ts";
import * as features from "./features/index.ts";
import { Root } from "./frame/root.tsx";
import { Splash } from "./ui/layout.tsx";

const root = createRoot(document.getElementById("root")!);
const bridge = Reflect.get(window, BRIDGE_GLOBAL) as DesktopBridge | undefined;

if (bridge) {
  const app = createApp({ bridge, features: Object.values(features) });
  window.addEventListener("unhandledrejection", ({ reason }) => app.notices.fail(reason));
  app.start();
  root.render(
    <AppContext value={app}>
      <Root />
    </AppContext>,
  );
} else {
  root.render(<Splash title="This page works only inside the app's window." />);
}
