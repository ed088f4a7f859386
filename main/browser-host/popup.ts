// A sign-in popup: a framed view above its tab, which keeps `window.opener`.
import { randomUUID } from 'node:crypto';
import type { PopupRequest, View } from '@kivostrell/desktop-runtime/interface';
import { httpOriginOf } from './profile.ts';
import { redactBrowserUrlForOutput } from './redact-url.ts';
import type { BrowserTab } from './tab.ts';
import { describeProblem, WEB_PAGE_OPTIONS } from './web-page.ts';

export class SignInPopup {
  readonly view: View;
  readonly #id = `popup_${randomUUID()}`;
  readonly #openedAt = new Date().toISOString();
  readonly #tab: BrowserTab;
  #url = '';

  constructor(tab: BrowserTab, request: PopupRequest) {
    this.#tab = tab;
    this.view = request.open({ ...WEB_PAGE_OPTIONS, keepsOpener: true });
    this.#setUrl(request.url);
    tab.popups.add(this);

    const { page } = this.view;
    page.on('navigated', ({ url }) => {
      this.#setUrl(url);
      tab.report({ kind: 'popup-navigated', ...this.#facts() });
    });
    page.on('load-failed', (failure) => {
      const facts = describeProblem(failure);
      if (facts) tab.report({ kind: 'popup-failed', ...this.#facts(failure.url), ...facts });
    });
    for (const event of ['close-requested', 'crashed', 'destroyed'] as const) {
      page.on(event, () => this.close());
    }
    tab.report({ kind: 'popup-created', ...this.#facts(), openedAt: this.#openedAt });
  }

  close(reason?: string): void {
    if (!this.#tab.popups.delete(this)) return;
    const times = { openedAt: this.#openedAt, closedAt: new Date().toISOString() };
    this.#tab.report({ kind: 'popup-closed', ...this.#facts(), ...times, reason });
    this.view.destroy();
  }

  /** The caption names the site that asks for the password. A title could say anything. */
  #setUrl(url: string): void {
    this.#url = url;
    this.view.setCaption(httpOriginOf(url) ?? '');
  }

  #facts(url = this.#url) {
    const popupUrl = redactBrowserUrlForOutput(url);
    return { popupId: this.#id, popupPageId: this.view.page.id, popupUrl };
  }
}
