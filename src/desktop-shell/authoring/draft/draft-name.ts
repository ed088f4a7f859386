import { foldWhitespace } from '../../../../contracts/authoring/request-text.ts';
import { appNameOf } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { t } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';

const placeholderName = /^(?:$|新应用$|New App$|未完成：|Unfinished:)/;
const suggestionPrefix =
  /^(?:克隆这个网站.*?网站地址|转写这个\s*GitHub\s*项目.*?项目地址|clone this website.*?website url|transcribe this github project.*?repo url)[：:]?\s*/i;

export function draftCheckpointName(prompt: string): string {
  const text = foldWhitespace(prompt);
  const host = /https?:\/\/(?:www\.)?([^\s/]+)/i.exec(text)?.[1];
  const subject = text.replace(suggestionPrefix, '').replace(/^(?:做|创建|我要|想要)一个/, '');
  return host ?? ([...subject].slice(0, 18).join('').trim() || t('authoring.unnamed'));
}

/** Names a draft after its first prompt, unless the user has named it. */
export function nameDraft(appId: string, prompt: string): void {
  const { getApp, renameApp } = useAppStore.getState();
  const { locale } = useUIStore.getState();
  const draft = getApp(appId);
  if (draft && placeholderName.test(appNameOf(draft, locale))) {
    renameApp(appId, draftCheckpointName(prompt), locale);
  }
}
