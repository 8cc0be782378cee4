// The right-click menu of a chat's message, which the shell draws above any native view.
import { useEffect } from "react";
import { useApp } from "../../app/context.ts";

export function useMessageMenu() {
  const { bridge, notices } = useApp();
  useEffect(() => {
    async function showMenu(event: MouseEvent) {
      const target = event.target as Element;
      const message = target.closest("[role=log] > article");
      // Links, pictures and fields have the shell's edit menu.
      if (!message || target.closest("a, img, input, textarea")) return;
      event.preventDefault();
      const facts = { selected: getSelection()?.isCollapsed === false, canCopyMessage: true };
      const point = { x: event.clientX, y: event.clientY };
      const chosen = await bridge.browser.showMessageMenu(point, facts);
      if (chosen === "select-message") getSelection()?.selectAllChildren(message);
      if (chosen === "copy-message") await navigator.clipboard.writeText(message.textContent);
    }
    const listener = (event: MouseEvent) => showMenu(event).catch(notices.fail);
    document.addEventListener("contextmenu", listener);
    return () => document.removeEventListener("contextmenu", listener);
  }, [bridge, notices]);
}
