// The rows of `runtime.sqlite` that both the local server and the desktop's move know.

/** The key of the app's own row in tables that were once keyed by workspace. */
export const APP_RECORD_ID = "__ombrelay_app__";
/** The record that the engine's configuration file is rendered from. */
export const APP_RUNTIME_CONFIG_ID = "__ombrelay_engine_global__";
export const APP_LOCALE_PREFERENCE_ID = "__ombrelay_locale_preference__";
export const APP_TELEMETRY_ID = "__ombrelay_telemetry__";
export const APP_MCP_TOOL_SETTINGS_ID = "__ombrelay_mcp_tool_settings__";
