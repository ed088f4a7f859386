import { lazy, Suspense } from 'react';
import { CodeBlock } from '../renderers/CodeBlock.tsx';

const MermaidBlock = lazy(() => import('./MermaidBlock.tsx'));

/** A partial diagram cannot be rendered, so it is shown as code until its fence closes. */
export function MermaidFence({ code, isOpen }: { code: string; isOpen: boolean }) {
  const source = <CodeBlock code={code} language="mermaid" isOpen={isOpen} />;
  if (isOpen) return source;
  return (
    <Suspense fallback={source}>
      <MermaidBlock code={code} />
    </Suspense>
  );
}
