import type { DesktopWindow, KeyInput } from '@kivostrell/desktop-runtime/interface';

export const DEVTOOLS_AUTO_OPEN_DELAY_MS = 300;

export function shouldAutoOpenDevTools(facts: {
  devServerUrl: string | undefined;
  isPackaged: boolean;
  isOptedIn?: boolean;
}): boolean {
  return !facts.isPackaged && facts.isOptedIn === true && Boolean(facts.devServerUrl);
}

export function isDevToolsToggleInput(input: KeyInput, platform = process.platform): boolean {
  if (input.type !== 'keyDown') return false;
  const key = input.key.toLowerCase();
  if (key === 'f12') return true;
  if (key !== 'i') return false;
  return platform === 'darwin' ? input.meta && input.alt : input.control && input.shift;
}

export function toggleDevTools(window: DesktopWindow): void {
  if (window.page.isDevToolsOpen) window.page.closeDevTools();
  else window.page.openDevTools();
}
