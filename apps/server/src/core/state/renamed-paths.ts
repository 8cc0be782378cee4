// SQL for the tables that hold files by their path below a folder. It follows a renamed file or
// folder, and all that a folder holds, in an update whose table is called `moved`.

export const WAS_RENAMED =
  "(moved.path = $from OR substr(moved.path, 1, length($from) + 1) = $from || '/')";
export const RENAMED_PATH = "$to || substr(moved.path, length($from) + 1)";
