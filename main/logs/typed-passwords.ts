// An app may log or throw a password that a simulation typed into it. These are kept in memory, so
// that logs and debug replies can leave them out.
import { isRecord } from '../../contracts/records.ts';
import { originalIdOf } from '../app-home/trial-copies.ts';

export const SECRET_MARKER = '[SECRET_REDACTED]';
/** A shorter text would be found everywhere. */
const MIN_LENGTH = 4;
const MAX_FORMS_PER_APP = 100;

const formsByApp = new Map<string, string[]>();

export function rememberTypedPassword(givenId: string, password: string): void {
  const appId = originalIdOf(givenId);
  if (password.length < MIN_LENGTH) return;
  const inJson = JSON.stringify(password).slice(1, -1);
  const inUrl = encodeURIComponent(password.toWellFormed());
  const inForm = new URLSearchParams({ '': password }).toString().slice(1);
  const forms = new Set([inUrl, inForm, inJson, password, ...(formsByApp.get(appId) ?? [])]);
  formsByApp.set(appId, [...forms].slice(0, MAX_FORMS_PER_APP));
}

/** For JSON values. */
export function hideTypedPasswords<T>(appId: string, value: T): T {
  const forms = formsByApp.get(originalIdOf(appId))?.toSorted((a, b) => b.length - a.length);
  if (!forms) return value;
  const hide = (item: unknown): unknown => {
    if (typeof item === 'string')
      return forms.reduce((text, form) => text.replaceAll(form, SECRET_MARKER), item);
    if (Array.isArray(item)) return item.map(hide);
    if (!isRecord(item)) return item;
    return Object.fromEntries(Object.entries(item).map(([key, member]) => [key, hide(member)]));
  };
  return hide(value) as T;
}
