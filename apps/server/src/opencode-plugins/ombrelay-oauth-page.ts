// Puts the app's name on the browser page that ends a connector's sign-in. The engine's own page
// names the engine, which the member has never heard of.
import { BUILD_BRAND_NAME } from "@ombrelay/foundation/build/build-settings";
import { resolveAppName } from "@ombrelay/foundation/build/display-name";
import type { EnginePlugin } from "./engine-hooks.ts";

export const oauthPage: EnginePlugin = async () => ({
  "oauth.page"({ server, error }, page) {
    const app = resolveAppName({ baked: BUILD_BRAND_NAME });
    if (error === undefined) {
      page.title = `${app} is connected to ${server}`;
      page.text = `You can close this page and go back to ${app}.`;
    } else {
      page.title = `${app} couldn't connect to ${server}`;
      page.text = `Go back to ${app} and try again. The reason: ${error}`;
    }
  },
});
