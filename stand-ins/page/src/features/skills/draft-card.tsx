// A skill that the agent drafted. It becomes the member's only by Save.
import { shownName } from "@ombrelay/types/shown-text";
import GraduationCap from "lucide-react/icons/graduation-cap";
import { useApp } from "../../app/context.ts";
import type { ToolCardProps } from "../../app/feature.ts";
import { useLoad } from "../../app/hooks.ts";
import { Button } from "../../ui/button.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Badge, Card } from "../../ui/layout.tsx";
import { Fold } from "../chat/tool-call.tsx";

/**
 * The shape that the tool's metadata is cast to. Only the presence of `draftPath` is checked at
 * run time.
 */
type Draft = { draftPath: string; name: string; description: string; isOrganisationName: boolean };

/**
 * Draws nothing until the tool call has completed and its metadata names a draft, so a running or
 * failed call leaves no card.
 */
export function DraftCard({ part: { state } }: ToolCardProps) {
  const isShown = state.status === "completed" && state.metadata?.draftPath;
  return isShown ? <ShownDraft {...(state.metadata as Draft)} /> : null;
}

/**
 * Name and description come from the tool call and stay as they were then. Whether the draft still
 * exists, and whether it is saved, is asked of the desktop, since both can change after the call.
 */
function ShownDraft({ draftPath, name, description, isOrganisationName }: Draft) {
  const { bridge, engineReloads, notices } = useApp();
  const load = useLoad(() => bridge.invokeDesktop("skillDraftState", draftPath), draftPath);

  // `digest` is the one the card was drawn from, so the save names the state that the member saw.
  // `replace` is true only when a different skill is already saved. A refusal throws before the
  // reload, leaving the card unchanged.
  async function save(digest: string, replace: boolean) {
    const result = await bridge.invokeDesktop("skillDraftSave", draftPath, { digest, replace });
    if (!result.ok) throw new Error(result.error);
    // Fetches the state again, so that the button can give way to the "Saved" badge.
    await load.reload();
    // Not awaited: the save counts as done without the engine's reload, whose failure becomes a
    // notice of its own.
    engineReloads.request().catch(notices.fail);
  }

  return (
    <Card title={`Skill: ${name}`} icon={GraduationCap}>
      <p className="soft">{description}</p>
      <Loaded load={load}>
        {(state) => {
          // The order matters: a missing draft and an invalid one have no `digest` to save with,
          // so both must return before it is read.
          if (!state.exists) return <p>This draft is gone.</p>;
          if ("invalid" in state) return <p>{state.invalid}</p>;
          // `saved` picks the control: `none` gives "Save", `different` gives "Replace the saved
          // skill", and `same` gives only a badge. The name warnings stand beside it and don't
          // block saving.
          const { digest, saved, clash } = state;
          return (
            <>
              <DraftFiles draftPath={draftPath} />
              <div className="line wrap end">
                {isOrganisationName && <Badge tone="warning">The organisation has this name</Badge>}
                {clash?.source === "plugin" && (
                  <Badge tone="warning">The plugin {clash.from} has this name</Badge>
                )}
                {saved === "same" ? (
                  <Badge tone="good">Saved</Badge>
                ) : (
                  <Button look="primary" onClick={() => save(digest, saved === "different")}>
                    {saved === "none" ? "Save" : "Replace the saved skill"}
                  </Button>
                )}
              </div>
            </>
          );
        }}
      </Loaded>
    </Card>
  );
}

/**
 * Fetches only the list of files; each DraftFile loads its own content, so one that fails doesn't
 * take the others with it. `shownName` is for display, while the key and the request use the raw
 * path.
 */
function DraftFiles({ draftPath }: { draftPath: string }) {
  const { bridge } = useApp();
  const load = useLoad(() => bridge.invokeDesktop("skillDraftFiles", draftPath), draftPath);
  return (
    <Loaded load={load}>
      {({ draft }) =>
        draft.map(({ path }) => (
          <Fold key={path} summary={<code>{shownName(path)}</code>}>
            <DraftFile draftPath={draftPath} path={path} />
          </Fold>
        ))
      }
    </Loaded>
  );
}

function DraftFile({ draftPath, path }: { draftPath: string; path: string }) {
  const { bridge } = useApp();
  const load = useLoad(() => bridge.invokeDesktop("skillDraftFile", draftPath, path), path);
  return (
    <Loaded load={load}>
      {(view) => {
        // Binary content isn't drawn, only its size is given.
        if (view.kind === "binary") return <p className="soft">{view.size} bytes</p>;
        // The image travels inside the address itself, such as `data:image/png;base64,` and then
        // its bytes, so no further request is needed.
        if (view.kind === "image")
          return <img src={`data:${view.mime};base64,${view.base64}`} alt={path} />;
        // A cut text gets a last line with an ellipsis, so that it isn't taken for the whole file.
        return <pre className="code">{view.truncated ? `${view.text}\n…` : view.text}</pre>;
      }}
    </Loaded>
  );
}
