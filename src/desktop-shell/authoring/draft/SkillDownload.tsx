import { Button, cx } from '@kivostrell/ui';
import { Download } from 'lucide-react';
import { useState } from 'react';
import { messageOf } from '../../../../contracts/message-of.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { t, useT } from '../../../store/translate.ts';

/** Saves the guide with which an outside AI tool builds apps. */
export function SkillDownload() {
  const t = useT();
  const [isSaving, setIsSaving] = useState(false);
  const [notice, setNotice] = useState<{ text: string; isError?: boolean }>();
  const save = async () => {
    setIsSaving(true);
    setNotice(undefined);
    try {
      if (await saveSkillFile()) setNotice({ text: t('authoring.skillSaved') });
    } catch (error) {
      setNotice({ text: messageOf(error) || t('authoring.skillFailed'), isError: true });
    }
    setIsSaving(false);
  };
  return (
    <div className="flex flex-col items-center gap-1">
      <Button tone="quiet" size="sm" icon={Download} isBusy={isSaving} onClick={save}>
        {t('authoring.saveSkill')}
      </Button>
      <p
        role="status"
        className={cx('text-xs', notice?.isError ? 'text-danger-text' : 'text-muted')}
      >
        {notice?.text}
      </p>
    </div>
  );
}

/** False when the user cancels. */
async function saveSkillFile(): Promise<boolean> {
  const api = desktopAPI();
  if (!api?.cliGetSkillContent || !api.dialogSave || !api.dialogWriteFile) {
    throw new Error(t('authoring.skillUnavailable'));
  }
  const skill = await api.cliGetSkillContent();
  if (!skill.ok) throw new Error(skill.error);
  const place = await api.dialogSave(skill.filename, ['.md']);
  if (place.cancelled) return false;
  const written = await api.dialogWriteFile(place.filePath, skill.content, 'utf-8');
  if (!written.ok) throw new Error(written.error);
  return true;
}
