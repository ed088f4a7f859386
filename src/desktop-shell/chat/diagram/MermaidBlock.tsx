// A diagram with a toggle for its source. Falls back to the source when rendering fails.
import { Button, cx, Dialog } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import { messageOf } from '../../../../contracts/message-of.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { keepScrollable } from '../keep-scrollable.ts';
import { withoutAddresses } from '../renderers/OutsideImage.tsx';
import { useCopy } from '../use-copy.ts';
import { cachedSvg, renderDiagram } from './render-diagram.ts';

export default function MermaidBlock({ code }: { code: string }) {
  const t = useT();
  const [showsSource, setShowsSource] = useState(false);
  const [isCopied, copy] = useCopy(1_500);
  const { svg, error } = useRenderedSvg(code);
  const isSource = showsSource || error !== undefined;

  const copySource = async () => {
    if (await copy(code)) return;
    console.warn('[mermaid] copy failed (clipboard API unavailable / denied)');
  };
  return (
    <div className="code-block">
      <div className="code-header">
        <span className="code-language">mermaid</span>
        {error !== undefined && (
          <em className="diagram-error" title={error}>
            {t('diagram.failed')}
          </em>
        )}
        {isSource && (
          <Button
            tone="quiet"
            size="sm"
            className={cx(isCopied && 'text-accent-text')}
            onClick={(event) => {
              event.stopPropagation();
              void copySource();
            }}
          >
            {isCopied ? t('messages.copied') : t('diagram.copy')}
          </Button>
        )}
        {error === undefined && (
          <Button tone="quiet" size="sm" onClick={() => setShowsSource(!showsSource)}>
            {showsSource ? t('diagram.diagram') : t('diagram.source')}
          </Button>
        )}
      </div>
      {isSource ? (
        <pre ref={keepScrollable} className="code-text">
          <code className="code-lines">{code}</code>
        </pre>
      ) : (
        <Diagram svg={svg && withoutAddresses(svg)} code={code} />
      )}
    </div>
  );
}

function useRenderedSvg(code: string): { svg?: string; error?: string } {
  const isDark = useUIStore((state) => state.theme.isDark);
  const [result, setResult] = useState<{ svg?: string; error?: string }>({});
  const cached = cachedSvg(code, isDark);
  useEffect(() => {
    if (cached) return;
    let isCurrent = true;
    renderDiagram(code, isDark).then(
      (svg) => isCurrent && setResult({ svg }),
      (failure) => {
        const error = messageOf(failure);
        console.warn('[mermaid] render failed', error);
        if (isCurrent) setResult({ error });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [code, isDark, cached]);
  return cached ? { svg: cached } : result;
}

interface DiagramProps {
  svg: string | undefined;
  code: string;
}

function Diagram({ svg, code }: DiagramProps) {
  const t = useT();
  const [isZoomed, setZoomed] = useState(false);
  // A placeholder as tall as the source that was shown while streaming, to avoid a layout shift.
  if (!svg)
    return <div className="diagram" style={{ height: code.split('\n').length * 21 + 20 }} />;
  return (
    <>
      <div className="diagram">
        <SvgImage svg={svg} className="contents" />
        <Button
          tone="plain"
          className="diagram-zoom"
          title={t('diagram.zoom')}
          aria-label={t('diagram.zoom')}
          onClick={() => setZoomed(true)}
        />
      </div>
      <Dialog
        open={isZoomed}
        title="mermaid"
        closeLabel={t('diagram.close')}
        className="w-[90vw]"
        onClose={() => setZoomed(false)}
      >
        <div className="relative">
          <SvgImage svg={svg} className="zoomed-diagram" />
          <Button
            tone="plain"
            tabIndex={-1}
            aria-hidden
            className="absolute inset-0 cursor-zoom-out"
            onClick={() => setZoomed(false)}
          />
        </div>
      </Dialog>
    </>
  );
}

function SvgImage({ svg, className }: { svg: string; className: string }) {
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the markup has been sanitised
  return <div className={className} dangerouslySetInnerHTML={{ __html: svg }} />;
}
