import { cx } from '@kivostrell/ui';
import { type ReactNode, useEffect, useState } from 'react';
import { USERNAME_RE } from '../../../../../contracts/marketplace/records.ts';
import { askMarketplace } from '../../../../store/marketplace-store.ts';
import { useT } from '../../../../store/translate.ts';
import { Field, Form } from '../Field.tsx';
import { CodeField, ConfirmRow, onEnter } from './CodeFields.tsx';
import type { CodeFlow } from './use-code-flow.ts';

const CHECK_DELAY_MS = 500;

const TEXTS = {
  signIn: { help: 'emailHelpNew', confirm: 'confirmBind', done: 'bindSuccess' },
  link: { help: 'emailHelpLink', confirm: 'confirmBind', done: 'linkEmailSuccess' },
  rebind: { help: 'emailHelpRebind', confirm: 'confirmRebind', done: 'rebindSuccess' },
} as const;

interface EmailFormProps {
  /** `link` and `rebind` act on the account that is signed in. */
  purpose: keyof typeof TEXTS;
  flow: CodeFlow;
  /** Of the account whose session has expired. The service counts it as taken. */
  ownUsername?: string | undefined;
  onVerified(): void;
  /** Further buttons. */
  children?: ReactNode;
}

export function EmailForm(props: EmailFormProps) {
  const { purpose, flow, ownUsername = '', onVerified, children } = props;
  const t = useT();
  const texts = TEXTS[purpose];
  const isSignIn = purpose === 'signIn';
  const [username, setUsername] = useState(ownUsername);
  const availability = useAvailability(username.trim(), ownUsername);
  const [email, code] = [flow.recipient.trim(), flow.code.trim()];

  async function send() {
    if (!flow.canSend) return;
    flow.beginSend();
    const reply = await askMarketplace((api) =>
      isSignIn
        ? api.marketplaceAuthSendCode?.(email)
        : api.marketplaceAuthBindEmailSendCode?.(email),
    );
    if (reply.ok) flow.sent(t('marketAccount.codeSent'));
    else flow.notSent(reply.error || t('marketAccount.sendFailed'));
  }

  async function verify() {
    if (!flow.canVerify) return;
    if (isSignIn && availability !== 'usernameAvailable') {
      return flow.update({ error: t('marketAccount.regUsernameHelp') });
    }
    flow.beginVerify();
    const reply = isSignIn
      ? await askMarketplace((api) => api.marketplaceAuthVerify?.(email, code, username.trim()))
      : await askMarketplace((api) => api.marketplaceAuthBindEmailVerify?.(email, code));
    if (!reply.ok) {
      const isConflict = 'code' in reply && reply.code === 'E_ACCOUNT_MERGE_CONFLICT';
      const error = isConflict ? t('marketAccount.emailMergeConflict') : reply.error;
      return flow.notVerified(error || t('marketAccount.verifyFailed'));
    }
    const isMerged = 'merged' in reply && reply.merged;
    flow.verified(t(`marketAccount.${isMerged ? 'mergeEmailSuccess' : texts.done}`));
    setUsername('');
    onVerified();
  }

  return (
    <Form onSubmit={verify}>
      <Field
        type="email"
        label={t('marketAccount.emailLabel')}
        help={t(`marketAccount.${texts.help}`)}
        autoFocus={purpose === 'rebind'}
        value={flow.recipient}
        onChange={(recipient) => flow.update({ recipient })}
        onKeyDown={onEnter(send)}
      />
      <CodeField flow={flow} onSend={send} />
      {isSignIn && (
        <Field
          label={t('marketAccount.regUsernameLabel')}
          help={t('marketAccount.regUsernameHelp')}
          placeholder={t('marketAccount.regUsernamePlaceholder')}
          value={username}
          onChange={setUsername}
          status={
            <p
              role="status"
              className={cx('mt-1 min-h-lh text-xs', availability && COLORS[availability])}
            >
              {availability && t(`marketAccount.${availability}`)}
            </p>
          }
        />
      )}
      <ConfirmRow flow={flow} label={t(`marketAccount.${texts.confirm}`)}>
        {children}
      </ConfirmRow>
    </Form>
  );
}

const COLORS = {
  usernameChecking: 'text-muted',
  usernameAvailable: 'market-success',
  usernameUnavailable: 'text-danger-text',
  usernameInvalid: 'text-danger-text',
};

/** Asks the service once the user has stopped typing. A failed query counts as "taken". */
function useAvailability(name: string, ownName: string): keyof typeof COLORS | undefined {
  const [answer, setAnswer] = useState<{ name: string; isAvailable: boolean }>();
  useEffect(() => {
    if (name === ownName || !USERNAME_RE.test(name)) return;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const reply = await askMarketplace((api) => api.marketplaceAuthCheckUsername?.(name));
      if (isCurrent) setAnswer({ name, isAvailable: 'available' in reply && !!reply.available });
    }, CHECK_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [name, ownName]);
  if (name === '') return undefined;
  if (name === ownName) return 'usernameAvailable';
  if (!USERNAME_RE.test(name)) return 'usernameInvalid';
  if (answer?.name !== name) return 'usernameChecking';
  return answer.isAvailable ? 'usernameAvailable' : 'usernameUnavailable';
}
