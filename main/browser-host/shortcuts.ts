// The browser's keys. They are caught here and carried out by the app's page, because that page
// does not see the keys that are pressed in a tab.
import type { Shortcut } from '@kivostrell/desktop-runtime/interface';

const isMac = process.platform === 'darwin';

const KEYS_OF_COMMAND: Record<string, string[]> = {
  'new-tab': ['CmdOrCtrl+T'],
  'close-tab': ['CmdOrCtrl+W', 'Ctrl+F4'],
  'next-tab': ['Ctrl+Tab', 'Ctrl+PageDown'],
  'previous-tab': ['Ctrl+Shift+Tab', 'Ctrl+PageUp'],
  'focus-address': ['CmdOrCtrl+L', 'F6', ...(isMac ? [] : ['Alt+D'])],
  reload: ['CmdOrCtrl+R', 'F5'],
  'force-reload': ['CmdOrCtrl+Shift+R', 'Ctrl+F5'],
  back: [isMac ? 'Cmd+[' : 'Alt+ArrowLeft'],
  forward: [isMac ? 'Cmd+]' : 'Alt+ArrowRight'],
  'dev-tools': ['F12'],
  ...Object.fromEntries([...'123456789'].map((digit) => [`tab-${digit}`, [`CmdOrCtrl+${digit}`]])),
};

export function buildShortcuts(onCommand: (command: string) => void): Shortcut[] {
  return Object.entries(KEYS_OF_COMMAND).flatMap(([command, accelerators]) =>
    accelerators.map((accelerator) => ({ accelerator, run: () => onCommand(command) })),
  );
}
