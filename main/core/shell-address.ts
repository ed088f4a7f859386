// URLs of the shell's pages. Loaded before the browser starts, so keep it free of imports.
export const SHELL_SCHEME = 'kivoshell';
const origin = `${SHELL_SCHEME}://desktop`;
export const SHELL_PAGE = `${origin}/index.html`;
export const APP_AGENT_PAGE = `${origin}/app-agent.html`;
/** Apps that the shell shows in a frame. Each folder below this address is an origin of its own. */
export const APP_FRAMES_ADDRESS = `${SHELL_SCHEME}://frames/`;
export const SHELL_SCHEME_ORIGINS = { name: SHELL_SCHEME, foldersApart: ['frames'] };
/** Pages that the shell may embed as frames. No other frame can reach the main process. */
export const SHELL_SUB_FRAMES: readonly string[] = [`${origin}/chat.html`, APP_AGENT_PAGE];

export function isShellAddress(url: string): boolean {
  const address = url.replace(/[?#].*$/s, '');
  return address === SHELL_PAGE || SHELL_SUB_FRAMES.includes(address);
}
