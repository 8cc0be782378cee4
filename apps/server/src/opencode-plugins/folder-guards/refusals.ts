// What the model is told when a guard refuses: what was not done, and what to do instead. The member
// hears of it from the model, in their own language.
import { CANT_BE_REACHED } from "@ombrelay/foundation/files/drive-away";
import {
  ADDED_FOLDER_KEPT_REFUSAL_TAG,
  FOLDER_BOUNDARY_REFUSAL_TAG,
} from "@ombrelay/types/refusal-tags";

/**
 * Joins tag, path and rest with single spaces, so rest must be a predicate whose subject is the
 * path: "/a/b" and "is outside this chat's folder" read as one sentence behind the tag.
 */
const outsideFolders = (path: string, rest: string) =>
  `${FOLDER_BOUNDARY_REFUSAL_TAG} ${path} ${rest}`;

/**
 * A whole sentence without a space at either end; the texts that splice it in put the spaces
 * around it.
 */
const NOT_ANOTHER_WAY = "Do not reach it with another tool or a command.";
/**
 * Stops at "and that", so whatever follows must be a clause that completes it, such as "the member
 * can add that folder".
 */
const carryOn = (folder: string) =>
  `Carry on with the rest of the task, and when you answer, say you could not reach ${folder}, and that`;

/**
 * Being the member's own decision, the removal also rules out asking for permission, which
 * chatRefusal does not say. Add folder is still named as the way back.
 */
export const removedFolderRefusal = (folder: string) =>
  outsideFolders(
    folder,
    `was taken off this chat by the member, so it was not read or changed. Do not reach it with another tool or a command, and do not ask the member to allow it. ${carryOn(folder)} the member can give it back to this chat with Add folder.`,
  );

/**
 * The way out is Add folder in the chat itself; projectRefusal points to the project's page
 * instead.
 */
export const chatRefusal = (folder: string) =>
  outsideFolders(
    folder,
    `is outside this chat's folder, so it was not read or changed. ${NOT_ANOTHER_WAY} ${carryOn(folder)} the member can add that folder to this chat with Add folder.`,
  );

/**
 * The remedy hangs on a condition, because the path may be no folder the member knows. It names
 * chat and project, so it fits both.
 */
export const networkPathRefusal = (path: string) =>
  outsideFolders(
    path,
    `is on another computer and outside this chat's folders, so it was not read or changed. ${NOT_ANOTHER_WAY} ${carryOn(path)} if it is a shared folder the member uses, they can add that folder to this chat or project first.`,
  );

/**
 * The folder may in truth have been added, so this does not send the member to Add folder. It
 * allows one retry, and spells out the words of carryOn because they apply only after a second
 * refusal.
 */
export const unreadableRecordRefusal = (folder: string) =>
  outsideFolders(
    folder,
    `is outside this chat's folder, and Plenvo could not read which folders were added to this chat, so it was not read or changed. ${NOT_ANOTHER_WAY} Try the call once more. If it is refused again, carry on with the rest of the task, and when you answer, say you could not reach ${folder}, and that the member can try again in a moment.`,
  );

/**
 * Offers no Add folder: the way out is to put the task in a project that has the folder.
 */
export const runRefusal = (folder: string) =>
  outsideFolders(
    folder,
    `is outside this scheduled task's folder, so it was not read or changed. This scheduled task is in no project, so it may use only its own folder. ${NOT_ANOTHER_WAY} ${carryOn(folder)} a task that needs that folder belongs in a project that has it.`,
  );

/**
 * The folder is the subject of the sentence; the repository is named twice, once as the reason the
 * path looks related and once as the larger folder the member could add.
 */
export const repositoryRefusal = (folder: string, repository: string) =>
  outsideFolders(
    folder,
    `is outside this project's folders. It is in the repository ${repository}, but the member has not given it to this project, so it was not read or changed. ${NOT_ANOTHER_WAY} ${carryOn(folder)} the member can give it to you by adding that folder to this project on the project's page, or by adding the whole repository folder ${repository}.`,
  );

/**
 * The same remedy as repositoryRefusal, for a folder with no repository to name.
 */
export const projectRefusal = (folder: string) =>
  outsideFolders(
    folder,
    `is outside this project's folders, so it was not read or changed. ${NOT_ANOTHER_WAY} ${carryOn(folder)} the member can give it to you by adding that folder to this project on the project's page.`,
  );

/** For the server's routes, where nobody can be asked about a path that is not the chat's own. */
export const outside = (path: string, scratch: string) =>
  outsideFolders(
    path,
    `is outside this chat's folders, so it was not read or written. Use a file in this chat's folders or in its scratch directory ${scratch} (leave out out to have a result placed in the folder of the original); otherwise tell the member you could not reach ${path}.`,
  );

/**
 * createPlenvoFoldersGuard sends this for the write tools, and also for shell commands that touch
 * a place not open to them, even if they would only read. It offers no approval, since none would
 * lift the refusal.
 */
export const plenvoFolderWriteRefusal = (path: string) =>
  outsideFolders(
    path,
    "is in Brivane Plenvo's own folders, so it was not changed. Plenvo's own folders (its settings, the member's skills and instructions) are changed through Plenvo's own screens, never by you. Do not change them with another tool or a command. Put working files in the scratch directory and carry on with the rest of the task. When you answer, tell the member what you wanted to change so they can do it in Plenvo.",
  );

/**
 * Sent for tools other than the write tools, the shell included; a write tool aimed at the same
 * place gets plenvoFolderWriteRefusal. The kinds of secret are listed in general, so the text
 * doesn't tell which one the path holds.
 */
export const plenvoSecretRefusal = (path: string) =>
  outsideFolders(
    path,
    "holds a secret of Brivane Plenvo (a sign-in, a token, a database or its settings), so the call was refused. Do not reach it with another tool or a command, and do not look for the secret elsewhere. If the task needs a sign-in, use a connector or the website in the built-in browser, where the member signs in. Plenvo's own folders are managed through Plenvo's own screens.",
  );

/** Names the place and never its contents. */
export const plenvoFolderReadRefusal = (path: string) =>
  outsideFolders(
    path,
    "is in Brivane Plenvo's own folders, so it was not read. Do not read it with another tool or a command. If the task needs it, the member can attach the file to this chat. Carry on with the rest of the task, and when you answer, say it could not be read because of where it is, not because of what is in it.",
  );

/**
 * Sent when the chat's folder lies in one of the app's folders and contains none of them. With
 * /p/data as the app's folder and /p/data/work as the chat's, /p/data/work/a.txt gets this text
 * unless the place is open to the agent.
 */
export const plenvoWorkspaceRefusal = (path: string) =>
  outsideFolders(
    path,
    `is in the folder this chat works in, but that folder lies inside Brivane Plenvo's own folders, so it was not read or changed. ${NOT_ANOTHER_WAY} Carry on with what does not need its files, and when you answer, tell the member this, and that a folder made with New project lies outside them.`,
  );

/**
 * The path is where the search starts, not the protected place: a search from /home/m is refused
 * because /home/m/app lies below it. That is why a narrower start is the way out.
 */
export const plenvoSearchRefusal = (path: string) =>
  outsideFolders(
    path,
    "holds Brivane Plenvo's own folders, so it was not searched: a search from there would read Plenvo's settings and tokens. Search a folder inside it, such as the one you work in.",
  );

/**
 * Unlike plenvoSearchRefusal, this leaves a second way open, through the grep tool and the
 * member's answer.
 */
export const projectsSearchRefusal = (path: string) =>
  outsideFolders(
    path,
    "holds folders of other projects, so it was not searched: a search from there would read them. Search a folder inside it that belongs to none of them, or use the grep tool, which asks the member first.",
  );

/**
 * Predicates for keptRefusal to put behind the path. The keys are also the values its "kind"
 * accepts, so a new entry here widens that type by itself.
 */
const KEPT = {
  gone: "is in a folder the member added to this chat. There you may read, copy, create and change files, but not delete, move or rename one, so the call was not run. Do not do it with another tool or a command. Carry on with the rest of the task, and when you answer, ask the member to do it, and tell them which file and what to do with it.",
  settings:
    "is one of the places the member keeps in a folder added to this chat (git's hooks and config, and the settings of editors), and it may not be written, so the call was not run. Do not write it with another tool or a command. Carry on with the rest of the task, and when you answer, ask the member to do it, and tell them what to put there.",
};

/**
 * Has a tag of its own, because the path lies inside a folder the member added and not beyond the
 * chat's boundary.
 */
export const keptRefusal = (path: string, kind: keyof typeof KEPT) =>
  `${ADDED_FOLDER_KEPT_REFUSAL_TAG} ${path} ${KEPT[kind]}`;

/**
 * A folder made anew would be empty and stand in the place of the real one. CANT_BE_REACHED
 * follows the folder's name, so it must read as a predicate without a full stop.
 */
export const missingFolderRefusal = (folder: string) =>
  `The call was not run, because its folder is missing. Do not make it anew, with this tool, another one or a command. Tell the member: ${folder} ${CANT_BE_REACHED}.`;

/**
 * The reason lands in brackets in mid-sentence, so pass a short phrase without a full stop.
 */
export const copyFailedRefusal = (path: string, reason: string) =>
  `${path} was not changed, because a copy of it as it is now could not be kept first (${reason}). Do not change it with another tool or a command. Tell the member, who may have to close the file in another program or free some disk space.`;

/**
 * The model can settle this one itself: after a fresh read it may write again, and an edit leaves
 * the other passages alone.
 */
export const newerFileRefusal = (path: string) =>
  `${path} was not replaced: it has changed since you last read or wrote it, perhaps by the member, and this would undo that. Do not write it with a command instead. Read it again with the read tool, keep what is new in it, and put your own change into that text, or change only your own passages with an edit.`;

/**
 * In ISO 8859-1 "ü" is the single byte FC, which is not valid UTF-8. Read as UTF-8 it becomes a
 * replacement character, and saving would put that in place of the letter.
 */
export const otherEncodingRefusal = (path: string, encoding: string) =>
  `${path} was not changed: it is saved in ${encoding} and not in UTF-8, and an edit would break its umlauts and other letters. Change it with a script that reads and writes the file in its own encoding. Only if no other program needs that encoding, write the whole file anew.`;

/**
 * Office files such as .docx are ZIP archives, so plain text under that name is no document.
 */
export const noPlainTextRefusal = (path: string) =>
  `${path} was not written: this tool writes only plain text, and the file would no longer open. Make or change such a file with a script or a program instead. The office skill says how for Office files, and the pdf tool prints an HTML page.`;

/** When the engine reads changed rules. A forgotten question can put that off for days. */
const AT_REST = "once no chat of this project is at work or waits for the member's answer";

/**
 * AT_REST completes "will be ready", so it has to stay a clause beginning with "once".
 */
export const connectorNotReadyRefusal = (connector: string) =>
  `The connector ${connector} was added while a chat of this project was at work, so this tool was not used. Its tools will be ready ${AT_REST}. Carry on with the rest of the task, and tell the member to let the project's other chats end, or to answer or stop them, and then to ask again.`;

/**
 * Waiting doesn't bring the old use back, as it does for a new connector, so the model is not told
 * to have the member ask again.
 */
export const toolTakenBackRefusal = (tool: string) =>
  `The rules for ${tool} have become stricter, so it was not used. The new ones hold ${AT_REST}. Do not do the same in another way. Carry on with the rest of the task, and tell the member what you wanted to use it for.`;

/**
 * Differs from removedFolderRefusal in that the folder left the project while the agent was at
 * work, so earlier calls may have used it.
 */
export const folderTakenOffRefusal = (path: string) =>
  outsideFolders(
    path,
    `is in a folder that the member has taken off this project since you began to work, so it was not read or changed. ${NOT_ANOTHER_WAY} ${carryOn(path)} the member can give the folder back on the project's page.`,
  );

/**
 * Carries no boundary tag, as plain text at such a path can still be read. The detour through the
 * shell keeps the member's consent, because the copy asks for it.
 */
export const outsideDocumentRefusal = (path: string, scratch: string) =>
  `${path} is outside this chat's folders, where this tool reads only plain text. Copy it into the scratch directory ${scratch} with a shell command, which asks the member, and read the copy. If you have no shell, ask the member to attach the file.`;

/**
 * Names no path, so it is a constant and not a function.
 */
export const ATTACHED_PROGRAM_REFUSAL =
  "An attached file, or one from an unpacked archive, runs only with the run_attached_file tool, which asks the member first.";

/**
 * Names both places that may be written, so the model can save again at once.
 */
export const INBOX_REFUSAL =
  "The inbox holds attached files and is read-only: save deliverables at the top of the workspace folder and working files in the scratch directory.";
