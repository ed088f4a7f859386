import { action, field, h, heading, muted, statusLine } from './dom.js';
import { bridge, orThrow, request, requestIfSignedIn } from './service.js';
import { t } from './texts.js';

export async function accountPage(refresh) {
  const account = await requestIfSignedIn('/api/auth/binding');
  if (!account) return signInPage(refresh);
  const status = statusLine();
  const signOut = action(status, async () => {
    orThrow(await bridge.saveAuthToken({ token: '' }));
    await refresh();
  });
  const who = account.email ? t('signedInAs', account.email) : t('signedIn');
  return [
    heading(t('account')),
    h(
      'div',
      { class: 'card narrow' },
      h(
        'div',
        { class: 'row' },
        h('p', { class: 'grow' }, who),
        h('button', { onclick: signOut }, t('signOut')),
      ),
      status.element,
    ),
  ];
}

export function signInPage(onSignedIn) {
  const status = statusLine();
  const email = h('input', { type: 'email', required: true, autocomplete: 'email' });
  const code = h('input', { required: true, inputmode: 'numeric', autocomplete: 'one-time-code' });
  const username = h('input', { autocomplete: 'username' });
  const send = async (path, fields) =>
    request(path, { ...fields, email: email.value, device_id: await bridge.getDeviceId() });

  const sendCode = action(status, async () => {
    await send('/api/auth/send-code');
    status.show(t('codeSent', email.value));
    code.focus();
  });
  const signIn = action(status, async () => {
    const { token, publisher } = await send('/api/auth/verify', {
      code: code.value,
      username: username.value.trim() || undefined,
    });
    // The desktop also captures the token by itself, but the next page needs it to be stored.
    orThrow(await bridge.saveAuthToken({ token, ...publisher }));
    await onSignedIn();
  });

  return [
    heading(t('signIn')),
    muted(t('signInFirst')),
    h(
      'div',
      { class: 'card narrow' },
      h(
        'form',
        { class: 'row fields', onsubmit: sendCode },
        field(t('email'), email),
        h('button', {}, t('sendCode')),
      ),
      h(
        'form',
        { class: 'stack', onsubmit: signIn },
        field(t('code'), code),
        field(t('username'), username),
        h('button', { class: 'primary' }, t('signIn')),
      ),
      status.element,
    ),
  ];
}
