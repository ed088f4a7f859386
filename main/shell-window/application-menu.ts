import type { MenuItem } from '@kivostrell/desktop-runtime/interface';
import { chooseLocale } from '../../contracts/texts/choose-locale.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import { getDesktop } from '../core/desktop.ts';
import { editTexts } from '../core/edit-menu.ts';
import { shellWindowPorts } from './ports.ts';
import { resetZoom, ZOOM_STEP, zoomBy } from './shell-zoom.ts';

const menu = defineTexts({
  file: { en: 'File', zh: '文件' },
  edit: { en: 'Edit', zh: '编辑' },
  view: { en: 'View', zh: '显示' },
  help: { en: 'Help', zh: '帮助' },
  about: { en: 'About KivoStrell', zh: '关于 KivoStrell' },
  installUpdate: { en: 'Install Update v{version}', zh: '立即安装更新 v{version}' },
  close: { en: 'Close Window', zh: '关闭窗口' },
  quit: { en: 'Quit KivoStrell', zh: '退出 KivoStrell' },
  ...editTexts,
  undo: { en: 'Undo', zh: '撤销' },
  redo: { en: 'Redo', zh: '重做' },
  zoomIn: { en: 'Zoom In', zh: '放大' },
  zoomOut: { en: 'Zoom Out', zh: '缩小' },
  actualSize: { en: 'Actual Size', zh: '实际大小' },
});

const separator: MenuItem = { type: 'separator' };

let locale: Locale = 'en';
let pendingVersion: string | undefined;

function buildApplicationMenu(): MenuItem[] {
  const t = createTranslator({ menu }, () => locale);
  const item = (role: 'about' | 'quit' | EditRole): MenuItem => ({
    role,
    label: t(`menu.${role}`),
  });
  const zoomIn = (accelerator: string, label = t('menu.zoomIn')): MenuItem => ({
    label,
    accelerator,
    click: () => zoomBy(ZOOM_STEP),
  });
  const update: MenuItem[] = pendingVersion
    ? [
        separator,
        {
          label: t('menu.installUpdate', { version: pendingVersion }),
          click: () => void shellWindowPorts.findDesktopUpdate()?.quitAndInstall(),
        },
      ]
    : [];
  // The key closes what is in front of the user: a tab or an app rather than the whole window.
  const closeItems: MenuItem[] = [
    { label: t('menu.close'), click: (window) => window?.close() },
    {
      label: t('menu.close'),
      accelerator: 'CmdOrCtrl+W',
      isVisible: false,
      click: (window) => {
        if (!shellWindowPorts.closeFrontApp()) window?.close();
      },
    },
  ];
  // Only macOS has a menu named after the program. Elsewhere the window's title shows the name.
  const isMac = process.platform === 'darwin';
  const appMenu: MenuItem = {
    label: 'KivoStrell',
    items: [
      item('about'),
      ...update,
      separator,
      { role: 'services' },
      separator,
      { role: 'hide' },
      { role: 'hideOthers' },
      { role: 'unhide' },
      separator,
      item('quit'),
    ],
  };
  return [
    ...(isMac ? [appMenu] : []),
    {
      label: t('menu.file'),
      items: [...closeItems, ...(isMac ? [] : [...update, separator, item('quit')])],
    },
    {
      label: t('menu.edit'),
      items: [
        item('undo'),
        item('redo'),
        separator,
        item('cut'),
        item('copy'),
        item('paste'),
        item('selectAll'),
      ],
    },
    {
      label: t('menu.view'),
      items: [
        zoomIn('CmdOrCtrl+='),
        // The shifted key that types "+", and the one of the number pad.
        { ...zoomIn('CmdOrCtrl+Shift+='), isVisible: false },
        { ...zoomIn('CmdOrCtrl+Plus', 'Zoom In (numpad)'), isVisible: false },
        { label: t('menu.zoomOut'), accelerator: 'CmdOrCtrl+-', click: () => zoomBy(-ZOOM_STEP) },
        { label: t('menu.actualSize'), accelerator: 'CmdOrCtrl+0', click: resetZoom },
      ],
    },
    ...(isMac ? [] : [{ label: t('menu.help'), items: [item('about')] }]),
  ];
}

type EditRole = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

export function rebuildApplicationMenu(pendingUpdateVersion?: string): void {
  pendingVersion = pendingUpdateVersion;
  getDesktop().setApplicationMenu(buildApplicationMenu());
}

/** Takes the `lang` of the shell page. */
export function translateApplicationMenu(language: string): void {
  const chosen = chooseLocale(null, [language]);
  if (chosen === locale) return;
  locale = chosen;
  getDesktop().setApplicationMenu(buildApplicationMenu());
}
