/** The result of a command that writes a file or acts for the page. A refusal is in `stderr`. */
export type ExecResult = { ok: boolean; status: number; stdout: string; stderr: string };

export const execResult = (
  ok: boolean,
  stdout = "",
  stderr = "",
  status = ok ? 0 : 1,
): ExecResult => ({ ok, status, stdout, stderr });
