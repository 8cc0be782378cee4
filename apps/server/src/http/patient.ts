import { Agent, Dispatcher1Wrapper } from "undici";

/**
 * For calls that last as long as their signal lets them. The runtime's own client gives up after
 * five minutes of silence, but an agent or a model may think for longer. Inside the desktop another
 * client reaches outside hosts, which has no such limit and ignores this.
 */
export const PATIENT = {
  dispatcher: new Dispatcher1Wrapper(new Agent({ headersTimeout: 0, bodyTimeout: 0 })),
} as object;
