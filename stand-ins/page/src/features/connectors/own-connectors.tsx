// The MCP servers that the member added: their state, their sign-in and their tools.
import { isAskedAboutMcpServer } from "@ombrelay/types/mcp-tool-names";
import Plug from "lucide-react/icons/plug";
import Trash2 from "lucide-react/icons/trash";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import { useLoad, useRepeat } from "../../app/hooks.ts";
import { Button, IconButton, Switch } from "../../ui/button.tsx";
import { confirm } from "../../ui/dialog.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Badge, Empty, Row, Rows, Section } from "../../ui/layout.tsx";
import { askForConnector } from "./add-connector.tsx";
import { ToolSettingsDialog } from "./tool-settings.tsx";

/** A sign-in ends in the browser, so only asking again shows that it did. */
const REFRESH_MS = 2000;

type Project = { id: string; path: string };
/**
 * A missing `enabled` counts as on; only an explicit `false` turns the switch off.
 */
type Connector = {
  name: string;
  source: string;
  config: { enabled?: boolean; url?: string; command?: string[] };
};
type Status = { status: string; error?: string };

/**
 * A status that isn't listed here gets no badge at all.
 */
const BADGES: Record<string, [words: string, tone?: "good" | "warning" | "danger"]> = {
  connected: ["Connected", "good"],
  connecting: ["Connecting"],
  needs_auth: ["Needs a sign-in", "warning"],
  needs_client_registration: ["Needs a client id", "danger"],
  failed: ["Failed", "danger"],
};

/**
 * Joins two answers by the connector's name: the configured entries from the server and their live
 * state from the engine. Both are asked for with `GET /mcp`, but through different methods. The
 * rows depend on the first alone, so they can be drawn while the state is still unknown.
 */
export function OwnConnectorsSection({ project }: { project: Project }) {
  const app = useApp();
  const { server } = app;
  const list = useLoad(async () => {
    const { items } = await server.askIn<{ items: Connector[] }>(project.id, "GET /mcp");
    // Entries from other sources are left out, and so are servers whose tools the agent isn't
    // asked about.
    return items.filter(
      ({ name, source }) => source === "config.remote" && isAskedAboutMcpServer(name),
    );
  }, project.id);
  const statuses = useLoad(
    () => server.askEngine<Record<string, Status>>(project.id, "GET /mcp"),
    project.id,
  );
  // Only the state is asked for again and again. The list of entries is reloaded after a change
  // made here.
  useRepeat(statuses.reload, REFRESH_MS);
  // A change can affect both answers, so they are read again together.
  const reload = () => Promise.all([list.reload(), statuses.reload()]);

  async function add() {
    const added = await askForConnector(app);
    // Cancelling gives undefined, and then nothing is sent or reloaded.
    if (added) await server.askIn(project.id, "POST /mcp", added).then(reload);
  }

  return (
    <Section
      title="Your own connectors"
      description="The agent asks before it uses one of their tools, until you decide otherwise. One that failed is tried again when you send a message."
      actions={<Button onClick={add}>Add connector</Button>}
    >
      <Loaded load={list}>
        {(connectors) =>
          connectors.length === 0 ? (
            <Empty icon={Plug}>You haven't added a connector.</Empty>
          ) : (
            <Rows>
              {connectors.map((one) => (
                <ConnectorRow
                  key={one.name}
                  {...one}
                  project={project}
                  state={statuses.value?.[one.name]}
                  reload={reload}
                />
              ))}
            </Rows>
          )
        }
      </Loaded>
    </Section>
  );
}

type RowProps = Connector & { project: Project; state: Status | undefined; reload(): unknown };

/**
 * `state` is undefined until the first answer of the engine, or when the engine doesn't know the
 * name. The row then has no badge and no sign-in button, but can still be switched or removed.
 */
function ConnectorRow({ name, config, project, state, reload }: RowProps) {
  const app = useApp();
  // Encoding keeps a name within one segment of the path. `as const` keeps the literal type, which
  // the routes built from it below carry on.
  const path = `/mcp/${encodeURIComponent(name)}` as const;
  // The empty array stands in for a missing entry, so both values become undefined instead of the
  // destructuring throwing.
  const [words, tone] = BADGES[state?.status ?? ""] ?? [];

  const showTools = () =>
    void app.dialogs.show((close) => <ToolSettingsDialog connector={name} close={close} />);
  // The switch shows `config.enabled` from the loaded list, so the new position is confirmed by
  // the reload. A refused request ends in a notice.
  const switchTo = (enabled: boolean) =>
    app.server
      .askIn(project.id, `POST ${path}/enabled`, { enabled })
      .then(reload, app.notices.fail);
  async function remove() {
    const text = "The agent loses its tools, and your sign-in there is forgotten.";
    if (!(await confirm(app, { title: `Remove ${name}?`, text, action: "Remove", danger: true })))
      return;
    // The sign-in goes first. If that request fails, the connector is still listed and the member
    // can try again; in the other order, a failure could leave a sign-in behind with no row to
    // remove it from.
    await app.server.askIn(project.id, `DELETE ${path}/auth`);
    await app.server.askIn(project.id, `DELETE ${path}`).then(reload);
  }

  // An error takes the place of the address or command, as it matters more while it lasts.
  return (
    <Row
      icon={Plug}
      title={name}
      description={state?.error ?? config.url ?? config.command?.join(" ")}
    >
      {words && <Badge tone={tone}>{words}</Badge>}
      {state?.status === "needs_auth" && (
        <Button aria-label={`Sign in to ${name}`} onClick={() => signIn(app, project, name)}>
          Sign in
        </Button>
      )}
      <Button aria-label={`Tools of ${name}`} onClick={showTools}>
        Tools
      </Button>
      <Switch label={`Use ${name}`} checked={config.enabled !== false} onChange={switchTo} />
      <IconButton icon={Trash2} label={`Remove ${name}`} onClick={remove} />
    </Row>
  );
}

/**
 * Gets the sign-in's address from the desktop and opens it in the browser. It resolves once the
 * browser is open, not when the member has signed in.
 */
async function signIn({ bridge }: App, project: Project, name: string) {
  const {
    ok,
    stdout: address,
    stderr,
  } = await bridge.invokeDesktop("opencodeMcpAuth", project.path, name);
  // `stdout` is used as an address only after this check.
  if (!ok) throw new Error(stderr);
  // Asked before the browser opens, so that the member reads the reason here instead of meeting a
  // refusal there.
  if (await bridge.invokeDesktop("mcpAuthorizeRefused", address)) {
    throw new Error(
      `${name} doesn't accept sign-ins from an app on your computer. Ask whoever runs it to allow return addresses on 127.0.0.1.`,
    );
  }
  // A failure to open comes back as a value, so it has to be turned into an error by hand.
  const opened = await bridge.shell.openExternal(address);
  if (!opened.ok) throw new Error(`The browser couldn't be opened: ${opened.error}`);
}
