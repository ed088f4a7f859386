// Set when quitting begins, and never cleared.
let quitting = false;

export const isQuitting = () => quitting;

export function setQuitting(): void {
  quitting = true;
}
