// The keys that the cloud knows a published file or folder by. They reveal nothing of the path.
import { digestOf } from "@ombrelay/foundation/values/secrets";

type Place = { root: string; relative: string };

/** `root` is the granted folder's real path, and `relative` the "/"-separated path below it. */
export const artifactPathKey = ({ root, relative }: Place): string =>
  digestOf(`${root}\0${relative}`);

/** No file's path ends in "/", so a file and a folder never share a key. */
export const folderPathKey = ({ root, relative }: Place): string =>
  artifactPathKey({ root, relative: `${relative}/` });
