import type { afterPage } from '@kivostrell/desktop-runtime';

/**
 * The frame's sandbox forbids forms, which also suppresses the `submit` event that apps handle
 * themselves. Sent as source text: no imports or outer variables.
 */
export function restoreFormEvents(after: typeof afterPage): void {
  type Submitter = HTMLButtonElement | HTMLInputElement;
  const isSubmitter = (one: unknown): one is Submitter =>
    (one instanceof HTMLButtonElement || one instanceof HTMLInputElement) && one.type === 'submit';

  function submit(form: HTMLFormElement, submitter: Submitter | null = null): void {
    if (!form.noValidate && !submitter?.formNoValidate && !form.reportValidity()) return;
    const event = new SubmitEvent('submit', { submitter, bubbles: true, cancelable: true });
    if (form.dispatchEvent(event) && form.method === 'dialog') {
      form.closest('dialog')?.close(submitter?.value);
    }
  }

  HTMLFormElement.prototype.requestSubmit = function (submitter) {
    submit(this, isSubmitter(submitter) ? submitter : null);
  };
  const submitByClick = (event: MouseEvent) => {
    const submitter = event.composedPath().find(isSubmitter);
    if (!submitter?.form || event.defaultPrevented) return;
    event.preventDefault();
    submit(submitter.form, submitter);
  };
  addEventListener('click', (event) => after(event, submitByClick), true);
  // Enter clicks a form's submit button; only a form without one is left to handle.
  addEventListener('keypress', (event) => {
    const { key, target } = event;
    const form = key === 'Enter' && target instanceof HTMLInputElement && target.form;
    if (!form || event.defaultPrevented || [...form.elements].some(isSubmitter)) return;
    event.preventDefault();
    submit(form);
  });
}
