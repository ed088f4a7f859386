// What the pages of tabs and of popups have in common.
import type {
  NavigationDecision,
  Page,
  PageEvents,
  PageOptions,
} from '@kivostrell/desktop-runtime/interface';
import { recordDocumentRequest } from './profile.ts';
import { findNavigationRefusal } from './url-rules.ts';

export const WEB_PAGE_OPTIONS: PageOptions = { background: '#ffffff', reportsNetwork: true };

/** The runtime names network errors; apps are promised the browser's numbers too. */
const ERROR_CODES: Record<string, number> = {
  ERR_TIMED_OUT: -7,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_EMPTY_RESPONSE: -324,
};
const GENERIC_ERROR_CODE = -2;

export function confineToWeb(page: Page, decide: NavigationDecision = () => true): void {
  page.decideNavigation(
    (url, method) => !findNavigationRefusal(url.replace(/^blob:/, '')) && decide(url, method),
  );
  page.on('document-requested', (request) => recordDocumentRequest(page.session, request));
}

/** Undefined for a sub-frame, and for a load that was stopped or replaced. */
export function describeFailure({ code, isTopFrame }: PageEvents['load-failed']) {
  if (!isTopFrame || code === 'ERR_ABORTED') return undefined;
  return { errorCode: ERROR_CODES[code] ?? GENERIC_ERROR_CODE, errorDesc: code };
}

/** Leaves out HTTP authentication: the browser is asking the user for the password meanwhile. */
export const describeProblem = (failure: PageEvents['load-failed']) =>
  failure.code === 'ERR_INVALID_AUTH_CREDENTIALS' ? undefined : describeFailure(failure);
