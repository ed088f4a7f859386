// A diagram with its source behind it. What can't be drawn shows as source.
import { Button, cx, Dialog } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import { messageOf } from '../../../../contracts/message-of.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { keepScrollable } from '../keep-scrollable.ts';
import { useCopy } from '../use-copy.ts';
import { drawDiagram, knownDrawing } from './draw-diagram.ts';

export default function MermaidBlock({ code }: { code: string }) {
  const t = useT();
  const [isSourceAsked, askForSource] = useState(false);
  const [isCopied, copy] = useCopy(1_500);
  const { svg, error } = useDrawing(code);
  const isSource = isSourceAsked || error !== undefined;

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
          <Button tone="quiet" size="sm" onClick={() => askForSource(!isSourceAsked)}>
            {isSourceAsked ? t('diagram.diagram') : t('diagram.source')}
          </Button>
        )}
      </div>
      {isSource ? (
        <pre ref={keepScrollable} className="code-text">
          <code className="code-lines">{code}</code>
        </pre>
      ) : (
        <Diagram svg={svg} code={code} />
      )}
    </div>
  );
}

function useDrawing(code: string): { svg?: string; error?: string } {
  const isDark = useUIStore((state) => state.theme.isDark);
  const [drawn, setDrawn] = useState<{ svg?: string; error?: string }>({});
  const known = knownDrawing(code, isDark);
  useEffect(() => {
    if (known) return;
    let isCurrent = true;
    drawDiagram(code, isDark).then(
      (svg) => isCurrent && setDrawn({ svg }),
      (failure) => {
        const error = messageOf(failure);
        console.warn('[mermaid] render failed', error);
        if (isCurrent) setDrawn({ error });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [code, isDark, known]);
  return known ? { svg: known } : drawn;
}

interface DiagramProps {
  svg: string | undefined;
  code: string;
}

function Diagram({ svg, code }: DiagramProps) {
  const t = useT();
  const [isZoomed, setZoomed] = useState(false);
  // As high as the source that stood here while it arrived.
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
