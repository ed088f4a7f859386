import { getDesktop } from '../core/desktop.ts';
import { serveAppContent } from './app-content.ts';

export function start(): void {
  serveAppContent(getDesktop().defaultSession);
}
