// The end of the form: save, what is still missing, and what to do after a failure.
import { isLocalAddress, isWebAddress } from '../../model-config/route-helpers.ts';
import {
  handleSave,
  handleSkip,
  type SetupForm,
  type SetupView,
  useSetupForm,
  useSetupView,
} from '../../model-config/setup/index.ts';
import { useT } from '../../store/ui/ui-store.ts';
import type { Translations } from '../../texts/translations.ts';

export function SaveRow({ embedded, canSave }: { embedded: boolean; canSave: boolean }) {
  const t = useT();
  const form = useSetupForm();
  const view = useSetupView();
  const { saving, saveStatus, testStatus } = form;
  const saveText = saveStatus === 'success' ? t.configured : t.saveAndStart;
  const advice = testStatus.kind === 'fail' && adviceFor(testStatus.status, form, t);
  return (
    // It stays in sight below a long form, and so do its errors.
    <div className="sticky bottom-0 -mx-6 -mb-6 flex flex-col gap-3 rounded-b-2xl bg-card px-6 pt-3 pb-5 before:pointer-events-none before:absolute before:inset-x-0 before:bottom-full before:h-5 before:bg-linear-to-t before:from-card">
      <div className="flex gap-3">
        {!embedded && (
          <button type="button" className="quiet-button" onClick={handleSkip}>
            {t.skipSetup}
          </button>
        )}
        <button
          type="submit"
          disabled={!canSave}
          // A disabled one would lose the focus for good.
          aria-disabled={saving}
          // Leaving a field may move this button away before the click is whole: the field is left
          // with the click, not with the press.
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => event.currentTarget.focus({ focusVisible: false })}
          className="main-button flex-1 aria-disabled:cursor-default aria-disabled:opacity-50"
        >
          {saving ? '...' : saveText}
        </button>
      </div>
      <p role="status" className="text-center text-xs text-muted empty:hidden">
        {(testStatus.kind === 'testing' || (saving && testStatus.kind === 'idle')) &&
          t.testingConnection}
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
            <button
              type="button"
              disabled={saving}
              className="quiet-button"
              onClick={() => handleSave({ embedded, isForced: true })}
            >
              {t.saveUnchecked}
            </button>
          )}
        </div>
      )}
    </div>
  );
}

/** By the status that the address answered with; a refused key is told at its field. */
function adviceFor(
  status: number | undefined,
  { configMode, customBaseUrl }: SetupForm,
  t: Translations,
): string | undefined {
  const isLocal = configMode === 'connection' && isLocalAddress(customBaseUrl);
  if (status === 0) return isLocal ? t.checkLocalServer : t.checkConnection;
  if (status && status >= 300 && status < 400) return t.addressMoved;
  if (status === 400 || status === 404) return t.checkModel;
  if (status === 402 || status === 429) return t.checkBalance;
  return status && status >= 500 ? t.tryAgainSoon : undefined;
}

/** The first step that is still to do. */
function missingText(form: SetupForm, view: SetupView, t: Translations): string {
  const hasKey = form.apiKey.trim() !== '' || view.hasExistingKey;
  if (form.configMode === 'connection') {
    if (!form.customBaseUrl.trim()) return t.missingAddress;
    if (!isWebAddress(form.customBaseUrl)) return t.invalidAddress;
    if (!hasKey) return t.missingConnectionKey;
    return form.customModel ? '' : t.missingModel;
  }
  if (!view.selectedProvider) return t.missingProvider;
  if (!hasKey) return t.missingKey;
  return form.model ? '' : t.missingModel;
}
