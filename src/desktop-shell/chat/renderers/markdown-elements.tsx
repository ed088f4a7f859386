// Renders parsed markdown. Raw HTML is always shown as text.
import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../../../store/translate.ts';
import { MermaidFence } from '../diagram/MermaidFence.tsx';
import { keepScrollable } from '../keep-scrollable.ts';
import type { Token, Tokens } from '../text/parse-markdown.ts';
import { decodeEntities, isLineBreakTag, plainText, safeUrl } from '../text/plain-text.ts';
import { CodeBlock } from './CodeBlock.tsx';
import { fenceLanguage } from './code-language.ts';
import { OutsideImage } from './OutsideImage.tsx';
import { OutsideLink } from './OutsideLink.tsx';
import { QuickReplies } from './QuickReplies.tsx';

/** With `continuesList`, the text starts in the middle of a list and keeps its numbering. */
export function renderBlocks(
  tokens: readonly Token[] | undefined,
  continuesList = false,
): ReactNode[] {
  return (tokens ?? []).map((token, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a block is identified by its position
    <Block key={index} token={token} continuesList={continuesList && index === 0} />
  ));
}

function Block({ token, continuesList }: { token: Token; continuesList: boolean }) {
  switch (token.type) {
    case 'space':
    case 'def':
      return null;
    case 'heading':
      return <Heading depth={token.depth}>{renderInline(token.tokens)}</Heading>;
    case 'paragraph':
      return <div className="md-p">{renderInline(token.tokens)}</div>;
    case 'blockquote':
      return (
        <div className="md-quote" dir="auto">
          {renderBlocks(token.tokens)}
        </div>
      );
    case 'list':
      return <List list={token as Tokens.List} continuesList={continuesList} />;
    case 'code':
      return <Code code={token.text} info={token.lang ?? ''} />;
    case 'table':
      return <Table table={token as Tokens.Table} />;
    case 'checkbox':
      return <Checkbox isChecked={token.checked} />;
    case 'hr':
      return <hr className="md-rule" />;
    case 'html':
      return <div className="md-p">{token.raw.trim()}</div>;
    case 'footnote':
      return (
        <div className="md-footnote">
          <sup>{token.text}</sup> {renderInline(token.tokens)}
        </div>
      );
    default:
      return token.tokens ? renderInline(token.tokens) : decodeEntities(token.text ?? '');
  }
}

/** The page's own title is its only heading of the first level. */
function Heading({ depth, children }: { depth: number; children: ReactNode }) {
  const Element = `h${Math.min(depth + 1, 6)}` as 'h2';
  return <Element className={`md-h${Math.min(depth, 4)}`}>{children}</Element>;
}

interface CodeProps {
  code: string;
  info: string;
  isOpen?: boolean;
}

export function Code({ code, info, isOpen = false }: CodeProps) {
  const language = fenceLanguage(info);
  const text = code.replace(/\n$/, '');
  if (language === 'mermaid') return <MermaidFence code={text} isOpen={isOpen} />;
  const isBlock = language || isOpen || text.includes('\n');
  if (isBlock) return <CodeBlock code={text} language={language} isOpen={isOpen} />;
  return (
    <div className="md-p">
      <code className="md-code">{text}</code>
    </div>
  );
}

const flatTypes = new Set(['text', 'paragraph', 'space', 'checkbox']);
const pointsElsewhere = ({ type, tokens = [] }: Token): boolean =>
  type === 'link' || type === 'image' || tokens.some(pointsElsewhere);

function List({ list, continuesList }: { list: Tokens.List; continuesList: boolean }) {
  const { ordered, items, start } = list;
  const first = continuesList && start !== '' ? start : 1;
  // Quick replies are plain text on one line, which would swallow nested blocks, links and images.
  const areQuickReplies =
    ordered &&
    (items.length > 1 || continuesList) &&
    items.every(({ tokens }) =>
      tokens.every((token) => flatTypes.has(token.type) && !pointsElsewhere(token)),
    );
  if (areQuickReplies) {
    const replies = items.map(({ tokens }, index) => ({
      num: `${first + index}`,
      text: plainText(tokens).trim(),
    }));
    return <QuickReplies items={replies} />;
  }
  const children = items.map((item, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: an item is identified by its position
    <li key={index} className="md-item">
      {renderBlocks(item.tokens)}
    </li>
  ));
  if (!ordered) {
    return (
      <ul className="md-list" dir="auto">
        {children}
      </ul>
    );
  }
  return (
    <ol className="md-list" dir="auto" start={start === '' ? 1 : start}>
      {children}
    </ol>
  );
}

const longCell = 20;

function Table({ table }: { table: Tokens.Table }) {
  return (
    <div className="md-table" ref={keepScrollable}>
      <table dir="auto">
        <thead>
          <tr>
            {table.header.map((cell, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a cell is identified by its position
              <th key={index}>{renderInline(cell.tokens)}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {table.rows.map((row, rowIndex) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a row is identified by its position
            <tr key={rowIndex}>
              {row.map((cell, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a cell is identified by its position
                <td key={index} data-long={cell.text.length > longCell || undefined}>
                  {renderInline(cell.tokens)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function renderInline(tokens: readonly Token[] | undefined): ReactNode[] {
  return (tokens ?? []).map((token, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a part is identified by its position
    <Inline key={index} token={token} />
  ));
}

function Inline({ token }: { token: Token }) {
  switch (token.type) {
    case 'strong':
      return <strong className="md-strong">{renderInline(token.tokens)}</strong>;
    case 'em':
      return <em>{renderInline(token.tokens)}</em>;
    case 'del':
      return <del className="md-deleted">{renderInline(token.tokens)}</del>;
    case 'codespan':
      return <code className="md-code">{token.text}</code>;
    case 'br':
      return <br />;
    case 'link':
      return <Link link={token as Tokens.Link} />;
    case 'image':
      return <Image image={token as Tokens.Image} />;
    case 'html':
      return isLineBreakTag(token.raw) ? '\n' : token.raw;
    case 'escape':
      return token.text;
    case 'footnote':
      return <sup className="md-note">{token.text}</sup>;
    default:
      return token.tokens ? renderInline(token.tokens) : decodeEntities(token.text ?? '');
  }
}

const widePunctuation = /[，。；：！？、（）《》「」“”]/;

function Link({ link }: { link: Tokens.Link }) {
  // A bare URL in Chinese text ends at the first full-width punctuation mark.
  const sentence = link.autolink ? link.text.search(widePunctuation) : -1;
  if (sentence <= 0) {
    return (
      <OutsideLink url={safeUrl(link.href)} showsAddress={link.text === link.href}>
        {renderInline(link.tokens)}
      </OutsideLink>
    );
  }
  const url = link.href.slice(0, link.href.search(widePunctuation));
  return (
    <>
      <OutsideLink url={safeUrl(url)} showsAddress>
        {link.text.slice(0, sentence)}
      </OutsideLink>
      {link.text.slice(sentence)}
    </>
  );
}

function Image({ image }: { image: Tokens.Image }) {
  const { href, text, title } = image;
  return <OutsideImage url={safeUrl(href)} alt={text} title={title ?? undefined} />;
}

function Checkbox({ isChecked }: { isChecked: boolean }) {
  const t = useT();
  return (
    <span
      role="img"
      aria-label={isChecked ? t('messages.taskDone') : t('messages.taskOpen')}
      className="md-box"
      data-checked={isChecked}
    >
      {isChecked && <Check className="size-2.5 stroke-3" />}
    </span>
  );
}
