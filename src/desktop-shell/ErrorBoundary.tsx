import { Button } from '@kivostrell/ui';
import { Component, type ReactNode } from 'react';
import { messageOf } from '../../contracts/message-of.ts';
import { t } from '../store/translate.ts';

interface Props {
  /** Names the region in the log. */
  label?: string;
  children: ReactNode;
}

/** Keeps a render error in one pane from blanking the whole window. */
export class ErrorBoundary extends Component<Props, { message: string | null }> {
  override state = { message: null };

  static getDerivedStateFromError(error: unknown) {
    return { message: messageOf(error) };
  }

  override componentDidCatch(error: unknown) {
    console.warn(`[shell] ${this.props.label ?? 'a pane'} failed to render: ${messageOf(error)}`);
  }

  tryAgain(message: string) {
    // The browser caches a failed dynamic import until the page is reloaded.
    if (/dynamically imported module/i.test(message)) location.reload();
    else this.setState({ message: null });
  }

  override render() {
    const { message } = this.state;
    if (message === null) return this.props.children;
    return (
      <div
        role="alert"
        className="m-auto flex max-w-md flex-col items-center gap-4 p-8 text-center"
      >
        <p className="text-lg font-medium">{t('shell.paneBroken')}</p>
        <p className="text-muted">{message}</p>
        <Button tone="primary" onClick={() => this.tryAgain(message)}>
          {t('shell.tryAgain')}
        </Button>
      </div>
    );
  }
}
