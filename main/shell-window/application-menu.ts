import type { MenuItem } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../core/desktop.ts';
import { shellWindowPorts } from './ports.ts';
import { resetZoom, ZOOM_STEP, zoomBy } from './shell-zoom.ts';

const separator: MenuItem = { type: 'separator' };

function buildApplicationMenu(pendingUpdateVersion: string | undefined): MenuItem[] {
  const zoomIn = (accelerator: string, label = 'Zoom In'): MenuItem => ({
    label,
    accelerator,
    click: () => zoomBy(ZOOM_STEP),
  });
  const quit: MenuItem = { role: 'quit' };
  const update = pendingUpdateVersion ? [separator, installUpdateItem(pendingUpdateVersion)] : [];
  // Only macOS has a menu named after the program. Elsewhere the window's title shows the name.
  const isMac = process.platform === 'darwin';
  const appMenu: MenuItem = {
    label: 'KivoStrell',
    items: [
      { role: 'about' },
      ...update,
      separator,
      { role: 'services' },
      separator,
      { role: 'hide' },
      { role: 'hideOthers' },
      { role: 'unhide' },
      separator,
      quit,
    ],
  };
  const helpMenu: MenuItem = { label: 'Help', items: [{ role: 'about' }] };
  return [
    ...(isMac ? [appMenu] : []),
    { label: 'File', items: [{ role: 'close' }, ...(isMac ? [] : [...update, separator, quit])] },
    {
      label: 'Edit',
      items: [
        { role: 'undo' },
        { role: 'redo' },
        separator,
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'selectAll' },
      ],
    },
    {
      label: 'View',
      items: [
        zoomIn('CmdOrCtrl+='),
        // The shifted key that types "+", and the one of the number pad.
        { ...zoomIn('CmdOrCtrl+Shift+='), isVisible: false },
        { ...zoomIn('CmdOrCtrl+Plus', 'Zoom In (numpad)'), isVisible: false },
        { label: 'Zoom Out', accelerator: 'CmdOrCtrl+-', click: () => zoomBy(-ZOOM_STEP) },
        { label: 'Actual Size', accelerator: 'CmdOrCtrl+0', click: resetZoom },
      ],
    },
    ...(isMac ? [] : [helpMenu]),
  ];
}

export function rebuildApplicationMenu(pendingUpdateVersion?: string): void {
  getDesktop().setApplicationMenu(buildApplicationMenu(pendingUpdateVersion));
}

function installUpdateItem(version: string): MenuItem {
  return {
    label: `Install Update v${version}`,
    click: () => void shellWindowPorts.findDesktopUpdate()?.quitAndInstall(),
  };
}
