// The permissions under which the app's tools ask the member before they act. Each is also
// its tool's name: the engine puts a tool's question to the member only under a rule of that name.

export const RUN_ATTACHED_FILE_PERMISSION = "run_attached_file";
export const OFFER_REPORT_PERMISSION = "offer_report";
export const RUN_OUTSIDE_SANDBOX_PERMISSION = "run_outside_sandbox";
