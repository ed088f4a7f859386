import type { AppThemeData } from '../../../contracts/ipc/app-view.ts';

/** Applies the shell's theme and language. Sent as source text: no imports or outer variables. */
export function followHost(
  appId: string,
  applyTheme: (appId: string, theme: AppThemeData, accent: string) => void,
  applyLocale: (locale: string) => void,
): void {
  addEventListener('kivostrell:theme', ({ detail }: CustomEventInit) =>
    applyTheme(appId, detail, detail.agent),
  );
  addEventListener('kivostrell:locale', ({ detail }: CustomEventInit) =>
    applyLocale(detail.startsWith('zh') ? 'zh' : 'en'),
  );
}
