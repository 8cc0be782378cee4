// The file picker. It shows the folders of the machine that the app runs on.
import type { Answer, FolderListing, ShownOf } from "../remote/messages.ts";
import { button, element } from "./dom.ts";
import { request } from "./link.ts";

/**
 * Builds the dialog that lets a user pick files, a folder or a place to save. The open function
 * asks for a listing and redraws everything from it, and choose turns the typed path, the name or
 * the selection into one answer. They share the shown folder, the selected names and the failure
 * text, which choose also reads to learn whether open succeeded. Selected names mean something
 * only within the shown folder, so open clears them. Cancelling answers without paths.
 */
type Entry = FolderListing["entries"][number];

const WORDS = {
  file: { title: "Open a file", confirm: "Open" },
  folder: { title: "Choose a folder", confirm: "Choose" },
  save: { title: "Save as", confirm: "Save" },
};

export function drawPicker(
  picker: ShownOf<"picker">,
  home: string,
  answer: (given: Answer) => unknown,
) {
  const { picks, multiple, filters } = picker;
  const confirmLabel = picker.buttonLabel || WORDS[picks].confirm;
  const place = element("input", {
    ariaLabel: "Folder",
    spellcheck: false,
    autofocus: picks !== "save",
  });
  const name = element("input", {
    ariaLabel: "Name",
    spellcheck: false,
    autofocus: picks === "save",
  });
  const list = element("div", { className: "entries" });
  const failure = element("p", { className: "failure", role: "alert" });
  const confirm = button(confirmLabel, "primary", choose);
  const selected = new Set<string>();
  let folder: FolderListing | undefined;
  /** The file that the member has been warned of replacing. */
  let replacing = "";

  const pathOf = (entry: string) => `${folder?.path}${folder?.separator}${entry}`;
  const extensions = filters.flatMap((filter) => filter.extensions);
  // Folders are offered in every mode, so that one can walk through them. Files are matched
  // without regard to case: the extension "PNG" lets "photo.png" through. No extensions at all, or
  // "*", lets every file through.
  const isOffered = ({ name, isFolder }: Entry) =>
    isFolder ||
    (picks !== "folder" &&
      (extensions.length === 0 ||
        extensions.some(
          (it) => it === "*" || name.toLowerCase().endsWith(`.${it.toLowerCase()}`),
        )));

  // With POST the same request makes the folder first. When the request fails, the old listing and
  // selection stay and only the message changes.
  async function open(path: string, method = "GET") {
    try {
      folder = await request<FolderListing>("folder", path, { method });
    } catch (error) {
      failure.textContent = (error as Error).message;
      return;
    }
    // A listing can carry the name of a single entry that was asked for. If that entry isn't there
    // it counts as missing, except when saving, where a new name is normal and goes into the name
    // field.
    const isFound = folder.name === "" || folder.entries.some((it) => it.name === folder?.name);
    failure.textContent = isFound || picks === "save" ? "" : `There is nothing at ${path}.`;
    place.value = folder.path;
    selected.clear();
    if (folder.name && picks === "save") name.value = folder.name;
    if (folder.name && picks === "file" && isFound) selected.add(folder.name);
    list.replaceChildren(...folder.entries.filter(isOffered).map(drawEntry));
    showSelection();
  }

  function showSelection() {
    for (const row of list.children) row.ariaPressed = String(selected.has(row.textContent));
    confirm.disabled = picks === "file" && selected.size === 0;
  }

  function drawEntry(entry: Entry) {
    const row = button(entry.name, entry.isFolder ? "entry folder" : "entry", () => {});
    const enter = () => (entry.isFolder ? open(pathOf(entry.name)) : choose());
    row.onclick = ({ ctrlKey, metaKey, shiftKey }) => {
      if (entry.isFolder && picks !== "folder") return;
      if (!multiple || !(ctrlKey || metaKey || shiftKey)) selected.clear();
      // Set.delete returns false when the name wasn't selected, so this toggles. After a plain
      // click the set is already empty and the entry ends up selected; with Ctrl held and multiple
      // allowed, a second click takes it out again.
      if (!selected.delete(entry.name)) selected.add(entry.name);
      if (picks === "save") name.value = entry.name;
      showSelection();
    };
    row.ondblclick = enter;
    row.onkeydown = (event) => {
      const step = { ArrowDown: row.nextElementSibling, ArrowUp: row.previousElementSibling }[
        event.key
      ];
      if (step || event.key === "Enter") event.preventDefault();
      (step as HTMLElement | null | undefined)?.focus();
      if (event.key !== "Enter") return;
      // The click comes first so that a file is selected by the time choose reads the selection.
      // It carries no modifier keys, so other selected entries are dropped.
      row.click();
      void enter();
    };
    return row;
  }

  async function choose() {
    // A path that was typed counts, also without Enter.
    if (place.value !== folder?.path) {
      // If the path names an existing file, open has selected it and the answer follows below. If
      // it names a folder while a file is wanted, nothing is selected, so the picker just shows
      // that folder and stays.
      await open(place.value);
      if (failure.textContent) return;
    }
    if (picks === "save") return save(name.value.trim());
    if (selected.size > 0) return answer({ paths: [...selected].map(pathOf) });
    // With no row selected, the folder being shown is itself the choice.
    if (picks === "folder") return answer({ paths: [folder!.path] });
  }

  function save(file: string) {
    if (!file) return name.focus();
    const exists = folder?.entries.some((entry) => entry.name === file);
    // The first press on an existing "a.txt" stores its path and warns; the second finds the same
    // path and answers. Another existing name, or the same name in another folder, is warned about
    // anew.
    if (!exists || replacing === pathOf(file)) return answer({ paths: [pathOf(file)] });
    replacing = pathOf(file);
    failure.textContent = `"${file}" exists. Press ${confirmLabel} again to replace it.`;
  }

  function askForNewFolder() {
    const field = element("input", {
      ariaLabel: "New folder's name",
      placeholder: "Name, then Enter",
    });
    field.onkeydown = ({ key }) => void (key === "Enter" && open(pathOf(field.value), "POST"));
    list.prepend(element("div", { className: "row" }, field));
    field.focus();
  }

  // Enter takes a typed file and goes to a typed folder; it confirms when it is there already.
  place.onkeydown = ({ key }) => {
    if (key !== "Enter") return;
    void (picks === "file" || place.value === folder?.path ? choose() : open(place.value));
  };
  name.onkeydown = ({ key }) => void (key === "Enter" && choose());
  // The dialog is returned before this listing arrives, so until then folder is undefined and its
  // readers must allow for that.
  void open(picker.defaultPath);

  const title = picker.title || WORDS[picks].title;
  return element(
    "dialog",
    { className: "picker", ariaLabel: title },
    element("h1", {}, title),
    element(
      "div",
      { className: "row" },
      button("Up", "plain", () => open(folder?.parent ?? home)),
      button("Home", "plain", () => open(home)),
      place,
    ),
    list,
    picks === "save" && element("label", { className: "row" }, "Name", name),
    failure,
    element(
      "footer",
      {},
      picks !== "file" && button("New folder", "plain new-folder", askForNewFolder),
      button("Cancel", "plain", () => answer({})),
      confirm,
    ),
  );
}
