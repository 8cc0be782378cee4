// The card of something that the agent waits for.
import { isEngineBuiltInPermission } from "@ombrelay/types/mcp-tool-names";
import type { ResolvedMcpTool } from "@ombrelay/types/mcp-tool-settings";
import { shownText } from "@ombrelay/types/shown-text";
import { useApp } from "../../app/context.ts";
import type { PermissionCardProps } from "../../app/feature.ts";
import { useLoad } from "../../app/hooks.ts";
import type {
  Message,
  PermissionReply,
  PermissionRequest,
  QuestionRequest,
  ToolPart,
} from "../../clients/engine-types.ts";
import { PermissionCard } from "../../ui/permission-card.tsx";
import { saveToolSetting } from "../connectors/tool-settings.tsx";
import { QuestionCard } from "./question-card.tsx";
import { describeCall } from "./tool-words.ts";

type Props = {
  request: PermissionRequest | QuestionRequest;
  messages: Message[];
  projectId: string;
};

/**
 * A request that has `questions` gets the question card. Any other asks for a permission, and a
 * card that a feature registered for that permission comes before PlainPermission. Both kinds of
 * permission card get the same props, and answer through `reply`.
 */
export function RequestCard({ request, messages, projectId }: Props) {
  const { server, slot } = useApp();
  if ("questions" in request) return <QuestionCard request={request} projectId={projectId} />;

  const own = slot("permissionCards").find(({ permission }) => permission === request.permission);
  const View = own?.View ?? PlainPermission;
  // The request names its tool call by message and call id. The result is undefined if the request
  // has no tool or its message isn't among those loaded, so a card must manage without it.
  const call = messages
    .find(({ info }) => info.id === request.tool?.messageID)
    ?.parts.find(
      (part): part is ToolPart => part.type === "tool" && part.callID === request.tool?.callID,
    );
  return (
    <View
      request={request}
      call={call}
      projectId={projectId}
      reply={(reply) =>
        server.askEngine(projectId, `POST /permission/${request.id}/reply`, { reply })
      }
    />
  );
}

/**
 * Explains a permission that has no card of its own. The wording is put together from the request,
 * the tool call if it was found, and a lookup that tells whether the name is a connector's tool.
 */
function PlainPermission({ request, call, projectId, reply }: PermissionCardProps) {
  const { permission, patterns, always } = request;
  const app = useApp();
  // Escapes the name, so a character such as `&` in it can't begin another parameter.
  const query = new URLSearchParams({ permission });
  const { value: found } = useLoad(
    () => app.server.ask<ResolvedMcpTool>(`GET /app/mcp-tool-settings/resolve?${query}`),
    permission,
  );
  /** For a connector's tool, "Always allow" becomes its setting, which outlasts the engine. */
  async function saveAndReply(given: PermissionReply) {
    // The setting is saved before the reply. If saving fails, no reply goes out and the request
    // stays open.
    if (given === "always" && found?.server) {
      await saveToolSetting(app, found.server, found.tool, "always_allow");
    }
    await reply(given);
  }

  // Two tools of the connectors go by this name, so nothing can be allowed for good.
  const isAmbiguous = found && !found.server && !isEngineBuiltInPermission(permission);
  // For this permission the patterns stand for folders, which changes the title, the warning and
  // how `named` writes them.
  const isFolder = permission === "external_directory";
  const named = (list: string[]) =>
    list
      .filter((pattern) => pattern !== "*")
      .map((pattern) => (isFolder ? pattern.replace(/\/\*$/, "") || "/" : pattern))
      .join(", ");
  // Without a call both names are undefined, and no wish is shown. A call that has no subject
  // shows its whole input as JSON instead.
  const { verb, subject } = call ? describeCall(call) : {};
  const wish = subject ? `${verb} ${subject}` : call && JSON.stringify(call.state.input, null, 2);
  // A project that isn't found is worded like an ordinary one.
  const reach = app.projects.find(projectId)?.isChatFolder
    ? "without a project"
    : "of this project";
  // The engine frees the whole folder, for all of its file tools and for commands.
  const meaning = isFolder
    ? `the agent may then read, change and delete everything in ${named(always)}, in every chat ${reach}, without asking.`
    : `you aren't asked again about ${named(always) || permission}.`;
  // PermissionCard gets no text for `always` if the request lists no patterns for it or the name
  // is ambiguous. With `always` as ["*"], `named` is empty and the sentence falls back to the
  // permission's name. The wish and the patterns go through shownText before they are shown.
  return (
    <PermissionCard
      title={
        isFolder
          ? "Allow the agent outside this chat's folders?"
          : `Allow the agent to use ${permission}?`
      }
      reply={saveAndReply}
      always={always.length > 0 && !isAmbiguous ? meaning : undefined}
    >
      {found?.server && (
        <p>
          It is the tool {found.tool} of your connector {found.server}.
        </p>
      )}
      {wish && <pre className="code">{shownText(wish)}</pre>}
      {named(patterns) && (
        <p className="soft small">
          {isFolder ? "In the folder" : "For"} {shownText(named(patterns))}
        </p>
      )}
    </PermissionCard>
  );
}
