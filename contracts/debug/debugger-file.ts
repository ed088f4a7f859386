/** Where a development instance writes the address of its debugger, which contains a secret. */
export const debuggerFileOf = (manifestPath: string) => `${manifestPath}.debugger.json`;
