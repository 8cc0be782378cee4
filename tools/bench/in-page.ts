import type { Page } from "playwright-core";

/**
 * Times what the member waits for: from the next click or key until the page's condition holds. All
 * of it runs in the page, so that the driver's own round trips don't count.
 */
export async function timeInPage(
  page: Page,
  act: () => Promise<unknown>,
  condition: string,
): Promise<number> {
  await page.evaluate(`window.waited = new Promise((resolve) => {
    let began;
    const begin = () => (began ??= performance.now());
    for (const type of ["click", "keydown"]) addEventListener(type, begin, { capture: true, once: true });
    const observer = new MutationObserver(() => {
      if (began === undefined || !(${condition})) return;
      observer.disconnect();
      resolve(performance.now() - began);
    });
    observer.observe(document, { subtree: true, childList: true, characterData: true, attributes: true });
  }), undefined`);
  await act();
  return page.evaluate<number>("waited");
}
