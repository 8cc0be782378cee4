/**
 * Whether a switch in the organisation's desktop configuration allows something. One without a value
 * does. A later cloud may send values that this app doesn't know, which can only be stricter than
 * `true`.
 */
export const isAllowed = (value: unknown): boolean => (value ?? true) === true;
