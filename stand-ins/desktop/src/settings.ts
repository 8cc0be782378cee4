// How a run of the stand-in is set up, and what it reports to whoever started it.

/** The variable that carries the settings, as JSON. */
export const SETTINGS_VARIABLE = "STAND_IN_DESKTOP";

export type Settings = {
  /** The app's home folder. Every folder that `app.getPath` names lies below it, except "temp". */
  home: string;
  /** Nobody is there to answer: a message box gets its cancel button and a picker is cancelled. */
  headless?: boolean;
  /** The port of the viewer and the control; a free one is used when this one is taken. */
  port?: number;
  /** Guards the viewer and the control; random unless given. */
  token?: string;
  /** Opens the debugging port of the app windows' Chromium, which is never open otherwise. */
  debugging?: boolean;
  /** The value of `app.isPackaged`. */
  packaged?: boolean;
  /** The value of `process.resourcesPath`; by default "resources" in the app's folder. */
  resources?: string;
};

/** What is known once the first window has loaded. */
export type Report = {
  pid: number;
  home: string;
  userData: string;
  /** The address for `connectControl`, with its token. */
  control: string;
  /** The address to open in a browser, with its token. */
  viewer: string;
  /** The http address for `connectOverCDP`; only with the setting `debugging`. */
  debugging?: string;
};

/** What the app's process tells `launchApp`. */
export type LauncherMessage =
  | { kind: "listening"; port: number }
  | { kind: "loaded"; report: Report }
  | { kind: "chromium"; pid: number; running: boolean }
  | { kind: "relaunch"; args: string[] };

/** Reads the settings and removes them, so that no child of the app inherits the token. */
export function takeSettings(environment: NodeJS.ProcessEnv): Settings {
  const settings = JSON.parse(environment[SETTINGS_VARIABLE] ?? "{}") as Partial<Settings>;
  delete environment[SETTINGS_VARIABLE];
  if (!settings.home) {
    throw new Error(`Name the app's home folder: ${SETTINGS_VARIABLE}='{"home": "FOLDER"}'.`);
  }
  return { ...settings, home: settings.home };
}

/** Where the process's entry leaves the runtime's objects for the module that stands for "electron". */
export const API_KEY = Symbol.for("desktop-stand-in");
