import { Button, Checkbox } from '@kivostrell/ui';
import { Download } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { ExportContents } from '../../../contracts/ipc/package-transfer.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { detectAdapterKind } from '../../store/apps/app-adapter.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import type { ExportOpts } from '../../store/apps/legacy-export.ts';
import { useT } from '../../store/translate.ts';
import { ErrorNote } from './ErrorNote.tsx';
import { describeExport, exportKivoFile } from './export-package.ts';

const SUCCESS_SHOWN_MS = 1_200;

export function ExportPanel({ app, onDone }: { app: KivoAppEntry; onDone(): void }) {
  const t = useT();
  const [options, setOptions] = useState<ExportOpts>({});
  const [progress, setProgress] = useState<{ isBusy?: true; fileName?: string; error?: string }>(
    {},
  );
  const { isBusy, fileName, error } = progress;
  const [contents, setContents] = useState<ExportContents>();
  useEffect(() => {
    let isCurrent = true;
    describeExport(app).then((found) => isCurrent && setContents(found), console.warn);
    return () => {
      isCurrent = false;
    };
  }, [app]);
  const finish = useEffectEvent(onDone);
  useEffect(() => {
    if (!fileName) return;
    const timer = setTimeout(() => finish(), SUCCESS_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [fileName]);

  async function save() {
    setProgress({ isBusy: true });
    try {
      const result = await exportKivoFile(app, options);
      setProgress(result.cancelled ? {} : { isBusy: true, fileName: result.fileName });
    } catch (failure) {
      console.error('[share] export failed', failure);
      setProgress({ error: messageOf(failure) || t('share.exportFailed') });
    }
  }

  return (
    <>
      <p className="text-muted">{t('share.exportIntro')}</p>
      {contents && (
        <p>
          {t('share.exportsVersion', { version: contents.version })}{' '}
          {contents.unmergedVersion !== undefined && (
            <span className="text-warn-text">
              {t('share.exportUnmerged', { version: contents.unmergedVersion })}
            </span>
          )}
        </p>
      )}
      {detectAdapterKind(app) === 'legacy-json' &&
        (['includePromptHistory', 'includeConfig'] as const).map((option) => (
          <Checkbox
            key={option}
            checked={options[option] ?? false}
            onCheckedChange={(isOn) => setOptions({ ...options, [option]: isOn })}
          >
            {t(`share.${option}`)}
          </Checkbox>
        ))}
      <div className="flex items-center gap-3">
        <Button tone="primary" icon={Download} isBusy={isBusy} onClick={save}>
          {t('share.exportFile')}
        </Button>
        <p role="status" className="min-w-0 wrap-anywhere text-done-text">
          {fileName && t('share.exported', { fileName })}
        </p>
      </div>
      <ErrorNote error={error} />
    </>
  );
}
