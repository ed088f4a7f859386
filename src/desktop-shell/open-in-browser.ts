import { desktopAPI } from '../desktop-api.ts';

export function openInBrowser(url: string): void {
  const open = desktopAPI()?.openExternal;
  if (open) void open(url);
  else window.open(url, '_blank', 'noopener');
}
