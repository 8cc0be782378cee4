// The loopback bridge through which another program of the member drives the app's window.

/** The content of the private file that tells other programs how to reach the bridge. */
export type UiControlDiscovery = {
  version: 2;
  app: string;
  identifier: string;
  platform: string;
  baseUrl: string;
  token: string;
};

/** What the page offers as its global `__ombrelayControl`. Every result must survive JSON. */
export type ControlSurface = {
  setEnabled?(enabled: boolean): unknown;
  snapshot(): object | Promise<object>;
  listActions(): unknown;
  context(): unknown;
  query(request: { id: string; [field: string]: unknown }): unknown;
  command(request: { id: string; [field: string]: unknown }): unknown;
  execute(actionId: string, args: unknown): unknown;
};

export type UiControlCommands = {
  getUiControlBridgeInfo(): UiControlDiscovery | null;
  getOmbrelayUiMcpCommand(): string[] | null;
  getOmbrelayUiMcpEnvironment(): { OMBRELAY_UI_CONTROL_DISCOVERY: string };
};
