// Set first thing when the program is about to end, and never taken back.
let quitting = false;

export const isQuitting = () => quitting;

export function setQuitting(): void {
  quitting = true;
}
