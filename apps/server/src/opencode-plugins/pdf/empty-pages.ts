/**
 * The numbers of the pages that show neither text nor an image. The app's printer lists neither among the
 * resources of such a page, or has only see-through drawing there.
 */
export function emptyPagesIn(pdf: Buffer): number[] {
  const text = pdf.toString("latin1");
  const seeThrough = text.matchAll(/^(\d+) 0 obj\n<<\/ca (?:0|\.0\d*)\n/gm);
  const hidden = new Set(seeThrough.map(([, id]) => id));
  return [...text.matchAll(/\/Type \/Page\n\/Resources (.*?)\n\/MediaBox/gs)].flatMap(
    ([, resources = ""], at) => {
      const states = [...resources.matchAll(/\/G\d+ (\d+) 0 R/g)];
      const showsPicture =
        resources.includes("/XObject") && states.some(([, id]) => !hidden.has(id));
      return showsPicture || resources.includes("/Font") ? [] : at + 1;
    },
  );
}
