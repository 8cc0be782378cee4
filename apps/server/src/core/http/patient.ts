// HTTP clients without timeouts, for calls that only their signal ends. The runtime's own client
// gives up after five minutes of silence, but an agent or a model may think for longer.
const PATIENT = { headersTimeout: 0, bodyTimeout: 0 };

let loading: ReturnType<typeof load> | undefined;

/** Loaded at the first call, since loading takes half as long as the server's whole start. */
export const patientClients = () => (loading ??= load());

async function load() {
  // Once bundled, the package has only a default export.
  const { Agent, Dispatcher1Wrapper } = (await import("undici")).default;
  return {
    engines: new Agent({ ...PATIENT, allowH2: false }),
    /**
     * Options for the runtime's `fetch`. Inside the desktop another client reaches outside hosts, which
     * has no such limit and ignores them.
     */
    forFetch: { dispatcher: new Dispatcher1Wrapper(new Agent(PATIENT)) } as object,
    /** For calls whose headers must arrive in time, while the streamed body may be silent. */
    forStreams: { dispatcher: new Dispatcher1Wrapper(new Agent({ bodyTimeout: 0 })) } as object,
  };
}
