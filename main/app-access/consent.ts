// Asks the user at run time before an app uses a capability that a declaration alone doesn't grant.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { getCapabilityCatalogEntry } from '../../contracts/capabilities/catalog.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { getDesktop } from '../core/desktop.ts';
import { readShellLocale } from '../host-services/shell-script.ts';
import { getAppPermissions } from './permission-store.ts';

const consentTexts = defineTexts({
  question: { en: 'Allow “{app}” to use “{title}”?', zh: '允许“{app}”使用“{title}”吗？' },
  remembered: {
    en: "You can change this later in the app's permissions.",
    zh: '之后可以在应用权限中更改。',
  },
  allow: { en: 'Allow', zh: '允许' },
  deny: { en: "Don't Allow", zh: '不允许' },
});

const openPrompts = new Map<string, Promise<boolean>>();

/** The user's stored decision; without one, asks and stores the answer. */
export async function checkOrPromptWcvPermission(
  window: DesktopWindow | undefined,
  appId: string,
  capability: string,
): Promise<boolean> {
  const permissions = getAppPermissions();
  if (permissions.isAllowed(appId, capability, false)) return true;
  if (!permissions.isAllowed(appId, capability, true)) return false;
  const key = `${appId} ${capability}`;
  const answer =
    openPrompts.get(key) ??
    prompt(window, appId, capability)
      .then((isAllowed) => permissions.set(appId, capability, isAllowed).granted)
      .finally(() => openPrompts.delete(key));
  openPrompts.set(key, answer);
  return answer;
}

async function prompt(window: DesktopWindow | undefined, appId: string, capability: string) {
  const locale = await readShellLocale();
  const t = createTranslator({ consent: consentTexts }, () => (locale === 'en' ? 'en' : 'zh'));
  const known = getCapabilityCatalogEntry(capability);
  const { button } = await getDesktop().dialogs.message(
    {
      type: 'question',
      message: t('consent.question', { app: appId, title: known?.title[locale] ?? capability }),
      detail: [known?.description[locale], t('consent.remembered')].filter(Boolean).join('\n\n'),
      buttons: [t('consent.allow'), t('consent.deny')],
      defaultButton: 1,
    },
    window,
  );
  return button === 0;
}
