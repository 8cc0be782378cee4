import { homedir, userInfo } from "node:os";

/**
 * The member's home folder. Some services are started with an empty HOME, by which everything would
 * land in the current folder.
 */
export const homeFolder = (): string => homedir() || userInfo().homedir;
