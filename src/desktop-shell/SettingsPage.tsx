import { Button, Select } from '@kivostrell/ui';
import type { ReactNode } from 'react';
import { useT } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

/** Each language is named in itself. */
const languages = [
  { value: 'en', label: 'English' },
  { value: 'zh', label: '中文' },
] as const;

export function SettingsPage() {
  const t = useT();
  const mode = useUIStore((state) => state.themeMode);
  const locale = useUIStore((state) => state.locale);
  const { setTheme, setLocale, closeSettings, openKivoAgentSettings } = useUIStore.getState();
  return (
    <section className="mx-auto flex w-full max-w-xl flex-col gap-6 p-10">
      <header className="flex items-center justify-between">
        <h1 className="text-xl font-semibold">{t('shell.settings')}</h1>
        <Button onClick={closeSettings}>{t('shell.close')}</Button>
      </header>
      <SettingRow name={t('shell.theme')}>
        <Select
          label={t('shell.theme')}
          className="w-36"
          value={mode}
          onChange={setTheme}
          items={[
            { value: 'dark', label: t('shell.darkTheme') },
            { value: 'light', label: t('shell.lightTheme') },
          ]}
        />
      </SettingRow>
      <SettingRow name={t('shell.language')}>
        <Select
          label={t('shell.language')}
          className="w-36"
          value={locale}
          onChange={setLocale}
          items={languages}
        />
      </SettingRow>
      <SettingRow name={t('setup.modelSettings')}>
        <Button onClick={openKivoAgentSettings}>{t('setup.change')}</Button>
      </SettingRow>
    </section>
  );
}

const SettingRow = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className="flex items-center justify-between">
    {name}
    {children}
  </div>
);
