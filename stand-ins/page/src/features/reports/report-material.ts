// What can go with a report beside its words.
import type { App } from "../../app/app.ts";

const LONGEST_SIDE = 1024;

/** The interviewer sees a small copy of a picture, and only the name of a video. */
export async function attachmentOf(file: File) {
  const { name } = file;
  const picture = await createImageBitmap(file).catch(() => undefined);
  if (!picture) return { name };
  const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height));
  const canvas = document.createElement("canvas");
  canvas.width = Math.ceil(picture.width * scale);
  canvas.height = Math.ceil(picture.height * scale);
  canvas.getContext("2d")!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return { name, image: canvas.toDataURL("image/jpeg") };
}

export const handedFileOf = async (file: File) => ({
  name: file.name,
  type: file.type,
  data: await file.arrayBuffer(),
});

export async function collectDiagnostics({ bridge, startup, account }: App) {
  return JSON.stringify({
    build: await bridge.invokeDesktop("appBuildInfo"),
    startup: startup.state.get(),
    models: account.models.get().map(({ id }) => id),
    references: await bridge.support.referenceLines(),
  });
}
