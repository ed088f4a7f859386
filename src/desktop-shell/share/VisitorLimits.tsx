import { isText } from '../../../contracts/records.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';

/** What of an app visitors don't get, and who sees what they enter. Show it before there is a link. */
export function VisitorLimits({ app }: { app: KivoAppEntry }) {
  const t = useT();
  const { shared_libs, capabilities, sharing } = app.package.manifest;
  const curatedLibraries = [shared_libs].flat().filter(isText);
  const has = (capability: string) => [capabilities].flat().includes(capability);
  const limit = has('database') ? 'missingDatabase' : has('storage') && 'dataOfTab';
  return (
    <>
      {/* Its author has thought of visitors. */}
      {sharing !== undefined && <p className="text-xs">{t('share.commonData')}</p>}
      {sharing === undefined && limit && (
        <p className="text-xs text-warn-text">
          {t(`share.${limit}`)} {t('share.commonDataRequest')}
        </p>
      )}
      {curatedLibraries.length > 0 && (
        <p className="text-xs text-warn-text">
          {t('share.missingLibraries', { names: curatedLibraries.join(', ') })}
        </p>
      )}
    </>
  );
}
