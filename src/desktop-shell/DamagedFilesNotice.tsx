import { useEffect, useState } from 'react';
import type { DamagedFile } from '../../contracts/ipc/shell-window.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useT } from '../store/translate.ts';
import { NoticeBar } from './NoticeBar.tsx';

const textKeys = {
  missing: 'shell.fileMissing',
  'secrets-missing': 'shell.secretsMissing',
  'permissions-denied': 'shell.permissionsDenied',
  secret: 'shell.secretDamaged',
  'secret-key': 'shell.secretKeyDamaged',
  'web-storage': 'shell.webStorageLost',
  'disk-full': 'shell.diskFull',
  'read-only': 'shell.fileReadOnly',
} as const;

/** Names the state files that were found damaged or missing, until the user dismisses the notice. */
export function DamagedFilesNotice() {
  const t = useT();
  const [files, setFiles] = useState<DamagedFile[]>([]);
  useEffect(() => {
    desktopAPI()?.listDamagedFiles?.().then(setFiles, console.warn);
    return desktopAPI()?.onDamagedFiles?.(setFiles);
  }, []);
  if (files.length === 0) return null;

  function dismiss() {
    desktopAPI()?.dismissDamagedFiles?.(files.map(({ path }) => path));
    setFiles([]);
  }

  function describe(file: DamagedFile): string {
    const { kind, path } = file;
    const name = path.split(/[\\/]/).at(-1) ?? '';
    if (kind === 'set-aside') return t('shell.fileSetAside', { name, copy: file.copyPath });
    const arePermissionsLost = kind === 'missing' && name === 'app-permissions.json';
    return t(arePermissionsLost ? 'shell.permissionsMissing' : textKeys[kind], { name, path });
  }

  return (
    <NoticeBar action={t('shell.acknowledge')} onAction={dismiss}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long list must scroll by keyboard */}
      <ul tabIndex={0} className="max-h-40 min-w-0 flex-1 select-text space-y-2 overflow-y-auto">
        {files.map((file) => (
          <li key={file.path} className="wrap-anywhere">
            {describe(file)}
          </li>
        ))}
      </ul>
    </NoticeBar>
  );
}
