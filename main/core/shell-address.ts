// Where our own pages lie. Loaded before the browser starts, so it needs nothing else.
export const SHELL_SCHEME = 'kivoshell';
const origin = `${SHELL_SCHEME}://desktop`;
export const SHELL_PAGE = `${origin}/index.html`;
/** Our own pages that may lie in the shell page as frames. Only these reach the main process. */
export const SHELL_SUB_FRAMES: readonly string[] = [`${origin}/chat.html`];

export function isShellAddress(url: string): boolean {
  const address = url.replace(/[?#].*$/s, '');
  return address === SHELL_PAGE || SHELL_SUB_FRAMES.includes(address);
}
