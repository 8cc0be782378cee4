/**
 * The shell script that ends an engine's process group once the engine's starter has ended. It is given
 * the group's id, and waits on a pipe that closes then.
 */
export const ENGINE_WATCHDOG = 'read -r _; kill -TERM "-$0"; sleep 1; kill -KILL "-$0"';
