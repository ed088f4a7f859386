import { Component, type ReactNode } from 'react';
import { messageOf } from '../../contracts/message-of.ts';
import { getT } from '../store/ui/ui-store.ts';

interface Props {
  children: ReactNode;
}

/** Keeps a broken pane from taking the whole window with it. */
export class ErrorBoundary extends Component<Props, { message: string | null }> {
  override state = { message: null };

  static getDerivedStateFromError(error: unknown) {
    return { message: messageOf(error) };
  }

  tryAgain(message: string) {
    // A part of the page that could not be loaded is only asked for again by a new page.
    if (/dynamically imported module/i.test(message)) location.reload();
    else this.setState({ message: null });
  }

  override render() {
    const { message } = this.state;
    if (message === null) return this.props.children;
    const t = getT();
    return (
      <div
        role="alert"
        className="m-auto flex max-w-md flex-col items-center gap-4 p-8 text-center"
      >
        <p className="text-lg font-medium">{t.paneBroken}</p>
        <p className="text-muted">{message}</p>
        <button type="button" className="main-button" onClick={() => this.tryAgain(message)}>
          {t.tryAgain}
        </button>
      </div>
    );
  }
}
