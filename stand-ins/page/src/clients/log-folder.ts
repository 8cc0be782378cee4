/*
 * Has the shell open its log folder and throws any reason returned.
 */
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";

export async function openLogFolder(bridge: DesktopBridge) {
  const whyNot = await bridge.invokeDesktop("__openMainLogFolder");
  if (whyNot) throw new Error(whyNot);
}
