// A diagram with its source behind it. What can't be drawn shows as source.
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../../../contracts/message-of.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { Icon } from '../../Icon.tsx';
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
          <button
            type="button"
            className="code-button"
            data-copied={isCopied}
            onClick={(event) => {
              event.stopPropagation();
              void copySource();
            }}
          >
            {isCopied ? t('messages.copied') : t('diagram.copy')}
          </button>
        )}
        {error === undefined && (
          <button
            type="button"
            className="code-button"
            onClick={() => askForSource(!isSourceAsked)}
          >
            {isSourceAsked ? t('diagram.diagram') : t('diagram.source')}
          </button>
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
  const zoomed = useRef<HTMLDialogElement>(null);
  const [isZoomed, setZoomed] = useState(false);
  useEffect(() => {
    if (isZoomed) zoomed.current?.showModal();
  }, [isZoomed]);
  // As high as the source that stood here while it arrived.
  if (!svg)
    return <div className="diagram" style={{ height: code.split('\n').length * 21 + 20 }} />;
  const drawing = { __html: svg };
  return (
    <>
      <div className="diagram">
        {/* biome-ignore lint/security/noDangerouslySetInnerHtml: it comes out of the sanitiser */}
        <div className="contents" dangerouslySetInnerHTML={drawing} />
        <button
          type="button"
          className="diagram-zoom"
          title={t('diagram.zoom')}
          aria-label={t('diagram.zoom')}
          onClick={() => setZoomed(true)}
        />
      </div>
      {isZoomed && (
        // biome-ignore lint/a11y/useKeyWithClickEvents: Escape and the button close it too
        <dialog
          ref={zoomed}
          aria-label="mermaid"
          className="zoomed-diagram"
          onClose={() => setZoomed(false)}
          onClick={() => zoomed.current?.close()}
        >
          {/* biome-ignore lint/security/noDangerouslySetInnerHtml: it comes out of the sanitiser */}
          <div className="zoomed-drawing" dangerouslySetInnerHTML={drawing} />
          <button type="button" className="zoom-close" aria-label={t('diagram.close')}>
            <Icon name="close" />
          </button>
        </dialog>
      )}
    </>
  );
}
