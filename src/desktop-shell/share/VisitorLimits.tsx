import { isText } from '../../../contracts/records.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';

/** What of an app visitors don't get. Show it before there is a link. */
export function VisitorLimits({ app }: { app: KivoAppEntry }) {
  const t = useT();
  const { shared_libs, capabilities } = app.package.manifest;
  const curatedLibraries = [shared_libs].flat().filter(isText);
  return (
    <>
      {[capabilities].flat().includes('database') && (
        <p className="text-xs text-warn-text">{t('share.missingDatabase')}</p>
      )}
      {curatedLibraries.length > 0 && (
        <p className="text-xs text-warn-text">
          {t('share.missingLibraries', { names: curatedLibraries.join(', ') })}
        </p>
      )}
    </>
  );
}
