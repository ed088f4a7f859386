// A code block with a language label, a copy button and syntax highlighting.
import { Button, cx, IconButton } from '@kivostrell/ui';
import { Check, Copy } from 'lucide-react';
import { memo } from 'react';
import { useT } from '../../../store/translate.ts';
import type { ColoredLine } from '../highlight/messages.ts';
import { useColoredLines } from '../highlight/use-colored-lines.ts';
import { keepScrollable } from '../keep-scrollable.ts';
import { useCopy } from '../use-copy.ts';
import { displayLang, extractLangAndCode } from './code-language.ts';

interface CodeBlockProps {
  code: string;
  language?: string;
  /** The block is still streaming. */
  isOpen?: boolean;
}

const copiedMs = 1_500;

export const CodeBlock = memo(function CodeBlock({ code, language, isOpen }: CodeBlockProps) {
  const read = extractLangAndCode(code, language);
  const isPairingCommand = read.language === 'bash' && read.code.includes('kivostrell-relay');
  return isPairingCommand ? (
    <PairingCommand code={read.code} />
  ) : (
    <HighlightedCode {...read} isOpen={isOpen ?? false} />
  );
});

function HighlightedCode({ code, language, isOpen }: Required<CodeBlockProps>) {
  const t = useT();
  const [isCopied, copy] = useCopy(copiedMs);
  return (
    <div className="code-block">
      <div className="code-header">
        <span className="code-language">{displayLang(language)}</span>
        <Button
          tone="quiet"
          size="sm"
          icon={isCopied ? Check : Copy}
          className={cx(isCopied && 'text-accent-text')}
          onClick={(event) => {
            event.stopPropagation();
            void copy(code);
          }}
        >
          {isCopied ? t('messages.copied') : 'Copy'}
        </Button>
      </div>
      <CodeLines code={code.trimEnd()} language={language} isOpen={isOpen} />
    </div>
  );
}

/** Long blocks are split into groups of this many lines, so that off-screen groups skip layout. */
const groupLength = 100;

function CodeLines({ code, language, isOpen }: Required<CodeBlockProps>) {
  const colored = useColoredLines(code, language, isOpen);
  const groups = groupLines(code);
  return (
    <pre ref={keepScrollable} className="code-text">
      <code className="code-lines">
        {groups.length === 1 ? (
          <LineGroup text={code} colored={colored} />
        ) : (
          groups.map((text, index) => {
            const start = index * groupLength;
            const lineCount = index < groups.length - 1 ? groupLength : text.split('\n').length;
            return (
              <span
                // biome-ignore lint/suspicious/noArrayIndexKey: a group is identified by its position
                key={index}
                className="code-group"
                style={{ containIntrinsicHeight: `${lineCount * 1.5}em` }}
              >
                <LineGroup text={text} colored={colored.slice(start, start + groupLength)} />
              </span>
            );
          })
        )}
      </code>
    </pre>
  );
}

function groupLines(code: string): string[] {
  const groups: string[] = [];
  let start = 0;
  let lines = 0;
  for (let end = code.indexOf('\n'); end >= 0; end = code.indexOf('\n', end + 1)) {
    lines++;
    if (lines % groupLength !== 0) continue;
    groups.push(code.slice(start, end));
    start = end + 1;
  }
  groups.push(code.slice(start));
  return groups;
}

interface LineGroupProps {
  text: string;
  colored: ColoredLine[];
}

const LineGroup = memo(
  function LineGroup({ text, colored }: LineGroupProps) {
    if (colored.length === 0) return text;
    const lines = text.split('\n');
    return lines.map((line, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a line is identified by its position
      <Line key={index} text={line} colored={colored[index]} isLast={index === lines.length - 1} />
    ));
  },
  (before, after) =>
    before.text === after.text &&
    before.colored.length === after.colored.length &&
    before.colored[0] === after.colored[0],
);

interface LineProps {
  text: string;
  colored: ColoredLine | undefined;
  isLast: boolean;
}

const Line = memo(function Line({ text, colored, isLast }: LineProps) {
  const end = isLast ? '' : '\n';
  if (!colored) return text + end;
  return (
    <>
      {colored.map(([part, color], index) =>
        color ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: a part is identified by its position
          <span key={index} style={{ color }}>
            {part}
          </span>
        ) : (
          part
        ),
      )}
      {end}
    </>
  );
});

/** The command that pairs another device, highlighted for copying. */
function PairingCommand({ code }: { code: string }) {
  const t = useT();
  const [isCopied, copy] = useCopy(copiedMs);
  return (
    <div className="pairing-command">
      <pre ref={keepScrollable} className="pairing-text">
        {code.trimEnd()}
      </pre>
      <IconButton
        icon={isCopied ? Check : Copy}
        label={isCopied ? t('messages.copied') : 'Copy'}
        className="mr-1.5 text-inherit"
        onClick={(event) => {
          event.stopPropagation();
          void copy(code);
        }}
      />
    </div>
  );
}
