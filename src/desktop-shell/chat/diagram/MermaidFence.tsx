import { lazy, Suspense } from 'react';
import { CodeBlock } from '../renderers/CodeBlock.tsx';

const MermaidBlock = lazy(() => import('./MermaidBlock.tsx'));

/** Half a diagram can't be drawn, so it shows as code until its last line is there. */
export function MermaidFence({ code, isOpen }: { code: string; isOpen: boolean }) {
  const source = <CodeBlock code={code} language="mermaid" isOpen={isOpen} />;
  if (isOpen) return source;
  return (
    <Suspense fallback={source}>
      <MermaidBlock code={code} />
    </Suspense>
  );
}
