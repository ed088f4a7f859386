import { useT, useUIStore } from '../store/ui/ui-store.ts';

export function SettingsPage() {
  const t = useT();
  const mode = useUIStore((state) => state.themeMode);
  const locale = useUIStore((state) => state.locale);
  const { setTheme, setLocale, closeSettings, openKivoAgentSettings } = useUIStore.getState();
  return (
    <section className="mx-auto flex w-full max-w-xl flex-col gap-6 p-10">
      <header className="flex items-center justify-between">
        <h1 className="text-xl font-semibold">{t.settings}</h1>
        <button type="button" className="quiet-button" onClick={closeSettings}>
          {t.close}
        </button>
      </header>
      <label className="setting-row">
        {t.theme}
        <select
          value={mode}
          onChange={(event) => setTheme(event.target.value === 'light' ? 'light' : 'dark')}
        >
          <option value="dark">{t.darkTheme}</option>
          <option value="light">{t.lightTheme}</option>
        </select>
      </label>
      <label className="setting-row">
        {t.language}
        <select
          value={locale}
          onChange={(event) => setLocale(event.target.value === 'zh' ? 'zh' : 'en')}
        >
          <option value="en">English</option>
          <option value="zh">中文</option>
        </select>
      </label>
      <div className="setting-row">
        {t.modelSettings}
        <button type="button" className="quiet-button" onClick={openKivoAgentSettings}>
          {t.change}
        </button>
      </div>
    </section>
  );
}
