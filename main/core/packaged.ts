/** A packaged program runs bundled JavaScript; a checkout runs the TypeScript sources. */
export const isPackaged = () => !import.meta.filename.endsWith('.ts');
