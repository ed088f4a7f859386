import { IconButton } from '@kivostrell/ui';
import { Download } from 'lucide-react';
import { useState } from 'react';
import { readExportedTools } from '../../../contracts/manifest/app-agent.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { buildPlatformAppSkillMarkdown } from './skill-document.ts';

/** What the app's agent can do, and the skill document that tells other AI tools. */
export function AppSkillCard({
  manifest,
  appName,
}: {
  manifest: KivoAppManifest;
  appName: string;
}) {
  const t = useT();
  const [error, setError] = useState<string>();
  const tools = readExportedTools(manifest);
  const count = tools.length;
  const download = () =>
    saveSkill(manifest, appName).then(
      () => setError(undefined),
      (failure) => setError(messageOf(failure)),
    );
  return (
    <div data-a2a-app-skill-card="" className="border-t border-line px-3.5 text-xs text-muted">
      <div className="flex items-start gap-2">
        <details className="min-w-0 flex-1 open:pb-2">
          <summary className="cursor-pointer truncate py-2.5">
            <span className="font-medium text-primary">{t('appAgent.skill')}</span> · {appName} ·{' '}
            {count > 0 ? t('appAgent.toolCount', { count }) : t('appAgent.noTools')}
          </summary>
          {tools.slice(0, 4).map(({ name, instruction }) => (
            <p key={name} title={instruction} className="truncate py-0.5">
              <code className="text-primary">{name}</code> · {instruction}
            </p>
          ))}
        </details>
        <IconButton
          icon={Download}
          size="sm"
          label={t('appAgent.downloadSkill')}
          data-a2a-download-skill=""
          className="mt-1.5"
          onClick={download}
        />
      </div>
      {error && (
        <p role="alert" className="pb-2 text-danger-text">
          {error}
        </p>
      )}
    </div>
  );
}

async function saveSkill(manifest: KivoAppManifest, appName: string): Promise<void> {
  const place = await desktopAPI()?.dialogSave?.(`${manifest.id}.SKILL.md`, ['md']);
  if (!place || place.cancelled) return;
  const skill = buildPlatformAppSkillMarkdown(manifest, appName, useUIStore.getState().locale);
  const written = await desktopAPI()?.dialogWriteFile?.(place.filePath, skill, 'utf-8');
  if (written && !written.ok) throw new Error(written.error);
}
