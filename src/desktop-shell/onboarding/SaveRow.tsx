// The form's footer: the save button, the next missing field, and advice after a failure.
import { Button } from '@kivostrell/ui';
import { isLocalAddress, isWebAddress } from '../../model-config/route-helpers.ts';
import {
  handleSave,
  handleSkip,
  type SetupForm,
  type SetupView,
  useSetupForm,
  useSetupView,
} from '../../model-config/setup/index.ts';
import { useT } from '../../store/translate.ts';
import type { Translate } from '../../texts/catalog.ts';

export function SaveRow({ embedded, canSave }: { embedded: boolean; canSave: boolean }) {
  const t = useT();
  const form = useSetupForm();
  const view = useSetupView();
  const { saving, saveStatus, testStatus } = form;
  const saveText = saveStatus === 'success' ? t('setup.configured') : t('setup.saveAndStart');
  const advice = testStatus.kind === 'fail' && adviceFor(testStatus.status, form, t);
  return (
    // Sticky, so that the button and its errors stay visible below a long form.
    <div className="sticky bottom-0 -mx-6 flex flex-col gap-3 bg-card px-6 pt-3 last:-mb-6 last:rounded-b-2xl last:pb-5 before:pointer-events-none before:absolute before:inset-x-0 before:bottom-full before:h-5 before:bg-linear-to-t before:from-card">
      <div className="flex gap-3">
        {!embedded && (
          <Button size="lg" onClick={handleSkip}>
            {t('setup.skipSetup')}
          </Button>
        )}
        <Button
          type="submit"
          tone="primary"
          size="lg"
          disabled={!canSave}
          // Not `disabled`, which would drop the focus.
          aria-disabled={saving}
          // Blurring a field can shift the layout and move this button from under the pointer, so
          // the focus moves on click instead of on mouse down.
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => event.currentTarget.focus({ focusVisible: false })}
          className="flex-1 aria-disabled:opacity-50"
        >
          {saving ? '...' : saveText}
        </Button>
      </div>
      <p role="status" className="text-center text-xs text-muted empty:hidden">
        {(testStatus.kind === 'testing' || (saving && testStatus.kind === 'idle')) &&
          t('setup.testingConnection')}
        {(testStatus.kind === 'ok' || testStatus.kind === 'slow') && testStatus.message}
        {testStatus.kind === 'idle' && !canSave && !saving && missingText(form, view, t)}
      </p>
      {view.errorText && (
        <div
          role="alert"
          className="flex flex-col items-start gap-3 rounded-xl border border-(--kivo-tint-error-bdr) bg-(--kivo-tint-error-bg) p-4"
        >
          <p className="wrap-anywhere">
            {view.errorText}
            {advice && <span className="mt-1 block text-muted">{advice}</span>}
          </p>
          {form.forceSaveAllowed && (
            <Button disabled={saving} onClick={() => handleSave({ embedded, isForced: true })}>
              {t('setup.saveUnchecked')}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

/** Advice for an HTTP status. A rejected key is reported at the key field instead. */
function adviceFor(
  status: number | undefined,
  { configMode, customBaseUrl }: SetupForm,
  t: Translate,
): string | undefined {
  const isLocal = configMode === 'connection' && isLocalAddress(customBaseUrl);
  if (status === 0) return isLocal ? t('setup.checkLocalServer') : t('setup.checkConnection');
  if (status && status >= 300 && status < 400) return t('setup.addressMoved');
  if (status === 400 || status === 404) return t('setup.checkModel');
  if (status === 402 || status === 429) return t('setup.checkBalance');
  return status && status >= 500 ? t('setup.tryAgainSoon') : undefined;
}

/** Names the first field that is still missing. */
function missingText(form: SetupForm, view: SetupView, t: Translate): string {
  const hasKey = form.apiKey.trim() !== '' || view.hasExistingKey;
  if (form.configMode === 'connection') {
    if (!form.customBaseUrl.trim()) return t('setup.missingAddress');
    if (!isWebAddress(form.customBaseUrl)) return t('setup.invalidAddress');
    if (!hasKey) return t('setup.missingConnectionKey');
    return form.customModel ? '' : t('setup.missingModel');
  }
  if (!view.selectedProvider) return t('setup.missingProvider');
  if (!hasKey) return t('setup.missingKey');
  return form.model ? '' : t('setup.missingModel');
}
