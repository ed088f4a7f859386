// Like the agreements themselves, the dialog is in Chinese in every locale.
import { Button, Dialog } from '@kivostrell/ui';
import { ChevronLeft } from 'lucide-react';
import { useRef, useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { type Agreement, privacyPolicy, userAgreement } from './agreements.ts';

export function PrivacyDialog({ mode }: { mode: 'first-launch' | 'view' }) {
  const { closePrivacyDialog } = useUIStore.getState();
  if (mode === 'first-launch') return <ConsentQuestion />;
  return (
    <Dialog
      open
      className="max-h-[80vh] w-105"
      title={<span lang="zh-CN">{privacyPolicy.label}</span>}
      onClose={closePrivacyDialog}
      actions={
        <Button lang="zh-CN" onClick={closePrivacyDialog}>
          关闭
        </Button>
      }
    >
      <AgreementText agreement={privacyPolicy} />
    </Dialog>
  );
}

/** Must be answered: neither Escape nor the backdrop closes it. */
function ConsentQuestion() {
  const [viewing, setViewing] = useState<Agreement>();
  const agreeButton = useRef<HTMLButtonElement>(null);
  const goBack = () => {
    setViewing(undefined);
    setTimeout(() => agreeButton.current?.focus());
  };
  const link = (agreement: Agreement) => (
    <Button tone="link" onClick={() => setViewing(agreement)}>
      《{agreement.label}》
    </Button>
  );
  const title = (
    <span lang="zh-CN" className="flex items-center gap-2">
      {viewing && (
        <Button
          autoFocus
          tone="quiet"
          size="sm"
          icon={ChevronLeft}
          className="-ml-2"
          onClick={goBack}
        >
          返回
        </Button>
      )}
      {viewing?.label ?? '温馨提示'}
    </span>
  );
  const actions = (
    <span lang="zh-CN" className="contents">
      <Button onClick={quit}>不同意，退出应用</Button>
      <Button ref={agreeButton} tone="primary" onClick={useUIStore.getState().acceptPrivacy}>
        同意并继续
      </Button>
    </span>
  );
  return (
    <Dialog
      open
      role="alertdialog"
      initialFocus={agreeButton}
      className="max-h-[80vh] w-105"
      title={title}
      onClose={goBack}
      actions={!viewing && actions}
    >
      {viewing ? (
        <AgreementText agreement={viewing} />
      ) : (
        <div lang="zh-CN" className="space-y-2 leading-relaxed">
          <p>尊敬的 KivoStrell 用户您好，欢迎使用 KivoStrell！</p>
          <p>
            请您在使用我们的产品/服务前，务必仔细阅读{link(userAgreement)}及{link(privacyPolicy)}
            {
              '。在阅读《用户协议》时请您重点关注与您重大权益的规则。在阅读《KivoStrell 隐私协议》时请您关注涉及 KivoStrell 收集和使用您个人信息的条款。'
            }
          </p>
        </div>
      )}
    </Dialog>
  );
}

function AgreementText({ agreement }: { agreement: Agreement }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls the text through it
    <p lang="zh-CN" tabIndex={0} className="leading-relaxed whitespace-pre-wrap outline-none">
      {agreement.text}
    </p>
  );
}

function quit(): void {
  try {
    desktopAPI()?.quit?.();
  } finally {
    window.close();
  }
}
