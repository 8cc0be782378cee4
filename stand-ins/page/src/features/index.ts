// Every feature of the page, one line each.

export { account } from "./account/account.tsx";
export { addedFolders } from "./added-folders/added-folders.tsx";
export { artifactViews } from "./artifact-views/artifact-views.tsx";
export { attachments } from "./attachments/attachments.tsx";
export { browser } from "./browser/browser.tsx";
export { chat } from "./chat/chat.tsx";
export { connectors } from "./connectors/connectors.tsx";
export { control } from "./control/control.ts";
export { files } from "./files/files.tsx";
export { general } from "./general/general.tsx";
export { move } from "./move/move.tsx";
export { moveIn } from "./move-in/move-in.tsx";
export { plugins } from "./plugins/plugins.tsx";
export { projects } from "./projects/projects.tsx";
export { publishing } from "./publishing/publishing.tsx";
export { reloads } from "./reloads/reloads.ts";
export { reporting } from "./reporting/reporting.tsx";
export { reports } from "./reports/reports.tsx";
export { scheduledTasks } from "./scheduled-tasks/scheduled-tasks.tsx";
export { search } from "./search/search.tsx";
export { settings } from "./settings/settings.tsx";
export { shell } from "./shell/shell.ts";
export { skills } from "./skills/skills.tsx";
export { terminal } from "./terminal/terminal.tsx";
export { updates } from "./updates/updates.tsx";
