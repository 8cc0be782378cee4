// The Share panel: client tokens, handing one over, and the workspace as a whole.
import { path } from "./address.ts";
import { byId, onClick, setStatus } from "./elements.ts";
import { readScope } from "./host.ts";
import { createList } from "./list.ts";
import { apiFetch, parseJson, post, remove } from "./requests.ts";
import { readToken } from "./stored.ts";

type Token = { id: string; scope?: string; label?: string };

export function createShare(workspaceId: string) {
  const listTokens = createList<Token>({
    id: "token-list",
    from: "/tokens",
    // The buttons close over the row's id, and the list is read again after a successful revoke.
    rowOf: ({ id, scope = "token", label }) => ({
      title: `${scope}  ${id}`,
      detail: label,
      buttons: [
        {
          name: "Revoke",
          look: "danger",
          press: () => remove(path`/tokens/${id}`),
          otherwise: "Revoke failed",
        },
      ],
    }),
    whenEmpty: "No tokens.",
    whenFailed: "Tokens unavailable",
  });

  /** What another client needs to reach this workspace. */
  function showArtifact(token: string, tokenScope: string) {
    // The host's address is the one this page was opened at, so the artifact is only of use to
    // clients that can reach the server under that same address.
    const hostUrl = location.origin;
    const artifact = {
      kind: "ombrelay.connect.v1",
      hostUrl,
      workspaceId,
      workspaceUrl: hostUrl + path`/w/${workspaceId}`,
      token,
      tokenScope,
      createdAt: Date.now(),
    };
    // copyArtifact takes its text from this element, so there is nothing to copy until an artifact
    // has been shown.
    byId("artifact").textContent = JSON.stringify(artifact, null, 2);
  }

  async function mintToken() {
    const scope = byId<HTMLSelectElement>("token-scope").value || "collaborator";
    // A blank label becomes undefined, which JSON.stringify leaves out of the request.
    const label = byId<HTMLInputElement>("token-label").value.trim() || undefined;
    const minted = await post<{ token?: string; scope?: string }>("/tokens", { scope, label });
    // An empty response has no token either. The error reaches the status line through attempt,
    // and the artifact shown before stays.
    if (!minted?.token) throw new Error("token_missing");
    // The scope the server reports wins over the chosen one, so the artifact and the status name
    // what was granted.
    const given = minted.scope ?? scope;
    showArtifact(minted.token, given);
    setStatus(`Token minted: ${given}`, "good");
  }

  async function copyArtifact() {
    const text = byId("artifact").textContent;
    if (!text) return;
    // Where the page isn't a secure context, navigator.clipboard is undefined. The call then
    // throws inside this block and ends in the same message as a refusal.
    try {
      await navigator.clipboard.writeText(text);
      setStatus("Copied", "good");
    } catch {
      setStatus("Clipboard unavailable", "bad");
    }
  }

  async function exportWorkspace() {
    const box = byId("export");
    // Emptied before the request, so that a failed export doesn't leave an older one looking like
    // the result.
    box.textContent = "";
    const answer = await apiFetch(path`/workspace/${workspaceId}/export`);
    box.textContent = JSON.stringify(answer, null, 2);
    setStatus("Exported", "good");
  }

  async function importWorkspace() {
    const text = byId<HTMLTextAreaElement>("import").value.trim();
    if (!text) throw new Error("import_json_missing");
    const pasted = parseJson(text);
    // Broken JSON comes back as undefined. Valid but falsy values such as null, 0 or false are
    // refused here too.
    if (!pasted) throw new Error("import_json_invalid");
    await post(path`/workspace/${workspaceId}/import`, pasted);
    setStatus("Import requested (check approvals)", "good");
  }

  async function deleteWorkspace() {
    if (!confirm("Delete this workspace from the host's Ombrelay server config?")) return;
    await remove(path`/workspaces/${workspaceId}`);
    setStatus("Workspace deleted (refresh workspaces)", "good");
  }

  return {
    listTokens,
    // Kept apart from the creation so that main can attach the listeners as its last step. The
    // list needs no failure text of its own, since it shows a failed load in place of its rows.
    listen() {
      onClick("mint-token", mintToken, "Token mint failed");
      onClick("deploy", () =>
        setStatus("Deploy (Beta) is not implemented in the Toy UI yet", "neutral"),
      );
      // When the server doesn't tell the scope, the artifact says "collaborator", the same default
      // as for minting.
      onClick("show-artifact", async () =>
        showArtifact(readToken(), (await readScope()) ?? "collaborator"),
      );
      onClick("copy-artifact", copyArtifact);
      onClick("list-tokens", listTokens);
      onClick("export-workspace", exportWorkspace, "export failed");
      onClick("import-workspace", importWorkspace, "import failed");
      onClick("delete-workspace", deleteWorkspace, "workspace delete failed");
    },
  };
}
