/** Neither the cloud nor every archive says which files of a skill can be run. */
export const isScript = (bytes: Uint8Array): boolean => bytes[0] === 0x23 && bytes[1] === 0x21; // "#!"

/** The permissions of a new file of a skill, whose instructions may call a script by its path alone. */
export const modeOfSkillFile = (bytes: Uint8Array): number => (isScript(bytes) ? 0o777 : 0o666);
