import { PanelsTopLeft } from 'lucide-react';
import { PREFERENCES } from '../../../contracts/preferences.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { useLayoutT } from '../layout-texts.ts';
import { ChoicePills } from './ChoicePills.tsx';
import { SettingsRow } from './SettingsRow.tsx';

// Each layout mounts the settings anew, so the focus has to move to the new button of the chosen one.
let isChanging = false;
const takeFocus = (choices: HTMLElement | null) => {
  if (!choices || !isChanging) return;
  isChanging = false;
  choices.querySelector<HTMLElement>('[aria-pressed="true"]')?.focus();
};

export function LayoutRow() {
  const t = useLayoutT();
  const shellTheme = useUIStore((state) => state.shellTheme);
  return (
    <SettingsRow
      icon={PanelsTopLeft}
      title={t('layouts.layout')}
      description={t('layouts.layoutDetail')}
    >
      <ChoicePills
        label={t('layouts.layout')}
        choices={PREFERENCES.shellTheme.values.map((value) => ({
          value,
          label: t(`layouts.${value}`),
        }))}
        value={shellTheme}
        onChange={(layout) => {
          isChanging = layout !== shellTheme;
          useUIStore.getState().setShellTheme(layout);
        }}
        ref={takeFocus}
      />
    </SettingsRow>
  );
}
