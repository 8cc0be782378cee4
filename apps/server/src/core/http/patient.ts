// For calls that last as long as their signal lets them. The runtime's own client gives up after five
// minutes of silence, but an agent or a model may think for longer.
const PATIENT = { headersTimeout: 0, bodyTimeout: 0 };

let loading: ReturnType<typeof load> | undefined;

/** Loaded with the first call: it takes as long as half of the server's start. */
export const patientClients = () => (loading ??= load());

async function load() {
  // Its members hang on the default export alone once it is bundled.
  const { Agent, Dispatcher1Wrapper } = (await import("undici")).default;
  return {
    engines: new Agent({ ...PATIENT, allowH2: false }),
    /**
     * Options for the runtime's `fetch`. Inside the desktop another client reaches outside hosts, which
     * has no such limit and ignores them.
     */
    forFetch: { dispatcher: new Dispatcher1Wrapper(new Agent(PATIENT)) } as object,
    /** The same for calls that must begin to be answered in time: only what streams may be silent. */
    forStreams: { dispatcher: new Dispatcher1Wrapper(new Agent({ bodyTimeout: 0 })) } as object,
  };
}
