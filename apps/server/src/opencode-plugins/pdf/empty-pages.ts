/**
 * The numbers of the pages that show neither text nor an image. The app's printer lists neither among the
 * resources of such a page, or draws them by half or less, as when an animation has just begun.
 */
export function emptyPagesIn(pdf: Buffer): number[] {
  const text = pdf.toString("latin1");
  const faint = text.matchAll(/^(\d+) 0 obj\n<<\/ca (?:0|\.[0-4]\d*)\n/gm);
  const hidden = new Set(faint.map(([, id]) => id));
  return [...text.matchAll(/\/Type \/Page\n\/Resources (.*?)\n\/MediaBox/gs)].flatMap(
    ([, resources = ""], at) => {
      const states = [...resources.matchAll(/\/G\d+ (\d+) 0 R/g)];
      const showsPicture =
        resources.includes("/XObject") && states.some(([, id]) => !hidden.has(id));
      return showsPicture || resources.includes("/Font") ? [] : at + 1;
    },
  );
}
