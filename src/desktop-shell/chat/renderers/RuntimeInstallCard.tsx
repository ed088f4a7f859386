// Offers to install the runtime that a code execution lacked, and follows the installation.
import { Button } from '@kivostrell/ui';
import { CircleCheck, CircleX, Download } from 'lucide-react';
import { useState } from 'react';
import type { RuntimeInstallProgress } from '../../../../contracts/engine/runtime-install.ts';
import { useT } from '../../../store/translate.ts';
import { openInBrowser } from '../../open-in-browser.ts';
import { ProgressBar } from '../../ProgressBar.tsx';
import { type CardProps, parsePayload } from '../cards.ts';
import { formatSize } from '../file-types.tsx';
import { GateLabel } from '../gates/GateLabel.tsx';
import { findRuntimeInstaller, installRuntime, useRuntimeInstalls } from './install-runtime.ts';

const runtimeNames = { python: 'Python', node: 'Node.js' };
const MANUAL_INSTALL_URLS = {
  python: 'https://www.python.org/downloads/',
  node: 'https://nodejs.org/en/download',
};

export default function RuntimeInstallCard({ data, messageId }: CardProps) {
  const t = useT();
  const progress = useRuntimeInstalls((installs) => installs[messageId]);
  const [isSkipped, setSkipped] = useState(false);
  const language = parsePayload<{ language: unknown }>(data)?.language;
  if (language !== 'python' && language !== 'node') return null;
  const runtime = runtimeNames[language];
  if (isSkipped) return <GateLabel>{t('runtimeInstall.skipped', { runtime })}</GateLabel>;
  const installer = findRuntimeInstaller();
  const hasFailed = progress?.status === 'failed' || progress?.status === 'cancelled';
  const isInstalled = progress?.status === 'success';
  const showProgress = (next: RuntimeInstallProgress) =>
    useRuntimeInstalls.setState({ [messageId]: next });
  return (
    <div className="notice-card w-105 max-w-full items-stretch" data-tone="neutral">
      <p role="status" className="notice-title">
        {isInstalled && <CircleCheck className="text-done-text" />}
        {hasFailed && <CircleX className="text-danger-text" />}
        {!isInstalled && !hasFailed && <Download className="text-muted" />}
        {progress
          ? `${runtime} · ${t(`runtimeInstall.${progress.status}`)}`
          : t('runtimeInstall.missing', { runtime })}
      </p>
      {!progress && <p className="text-muted">{t('runtimeInstall.reason')}</p>}
      {progress && !isInstalled && !hasFailed && <Running progress={progress} />}
      {hasFailed && <p className="notice-detail">{progress.errorDetail || progress.errorCode}</p>}
      {isInstalled && progress.partialOfficeInstall && (
        <p className="text-warn-text">{t('runtimeInstall.partial')}</p>
      )}
      {isInstalled && <p className="text-muted">{t('runtimeInstall.askAgain')}</p>}
      {(!progress || hasFailed) && (
        <div className="flex flex-wrap gap-2">
          {installer && (
            <Button
              tone="primary"
              size="sm"
              onClick={() => void installRuntime(installer, language, showProgress)}
            >
              {t(hasFailed ? 'runtimeInstall.retry' : 'runtimeInstall.automatic')}
            </Button>
          )}
          <Button size="sm" onClick={() => openInBrowser(MANUAL_INSTALL_URLS[language])}>
            {t('runtimeInstall.manual')}
          </Button>
          <Button tone="quiet" size="sm" onClick={() => setSkipped(true)}>
            {t('runtimeInstall.skip')}
          </Button>
        </div>
      )}
    </div>
  );
}

function Running({ progress }: { progress: RuntimeInstallProgress }) {
  const t = useT();
  const { status, percent = 0, bytesReceived, bytesTotal, currentPackage } = progress;
  const bytes = [bytesReceived, bytesTotal].filter((size) => size !== undefined).map(formatSize);
  const detail = currentPackage
    ? `${currentPackage} (${progress.packageIndex}/${progress.packageTotal})`
    : bytes.join(' / ') || progress.message;
  return (
    <>
      <ProgressBar label={t(`runtimeInstall.${status}`)} percent={percent} />
      <p className="notice-detail">{detail}</p>
    </>
  );
}
