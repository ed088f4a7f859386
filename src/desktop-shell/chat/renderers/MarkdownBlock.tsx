// One piece of a message's text. A finished piece is parsed once; only the last one of a streaming
// answer is parsed again with each frame.
import { memo, useMemo } from 'react';
import { parseMarkdown } from '../text/parse-markdown.ts';
import { renderBlocks } from './markdown-elements.tsx';

interface MarkdownBlockProps {
  content: string;
  isUnfinished: boolean;
  continuesList: boolean;
  linkDefinitions: string;
}

export const MarkdownBlock = memo(function MarkdownBlock(props: MarkdownBlockProps) {
  const { content, isUnfinished, continuesList, linkDefinitions } = props;
  const tokens = useMemo(
    () => parseMarkdown(content, isUnfinished, content.includes('[') ? linkDefinitions : ''),
    [content, isUnfinished, linkDefinitions],
  );
  return renderBlocks(tokens, continuesList);
});
