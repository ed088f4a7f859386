/** A package runs bundled JavaScript (scripts/package); a checkout runs the TypeScript sources. */
export const isPackaged = () => !import.meta.filename.endsWith('.ts');
