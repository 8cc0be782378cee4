// What the agent can do in the built-in browser. The engine's tools and the shell both follow these.

/** Each verb is one tool of the agent, named "web_" and the verb. */
export const BROWSER_VERBS = [
  "open",
  "navigate",
  "snapshot",
  "click",
  "fill",
  "screenshot",
  "act",
] as const;

/** The actions of the verb "act". They share one tool, since every tool costs each model request. */
export const BROWSER_ACTIONS = [
  "scroll",
  "press",
  "select",
  "wait",
  "close",
  "dialog",
  "show",
] as const;

export type BrowserVerb = (typeof BROWSER_VERBS)[number];
export type BrowserAction = (typeof BROWSER_ACTIONS)[number];
