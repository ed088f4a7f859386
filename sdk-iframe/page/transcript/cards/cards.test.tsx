import { renderToStaticMarkup } from 'react-dom/server';
import { expect, onTestFinished, test } from 'vitest';
import { setLocale } from '../../texts/catalog.ts';
import { ChoiceTag } from '../view/message-rows.tsx';
import { CardView } from './CardView.tsx';

test('cards and tags follow a locale that is set after they have loaded', () => {
  setLocale('en');
  onTestFinished(() => setLocale('zh'));
  const payload = { items: [{ text: 'a' }, { text: 'b', semantic: 'urgent' }] };
  for (const cardType of ['ask', 'working', 'headsup', 'fallback', 'done', 'pending']) {
    const row = { kind: 'card', key: 'c', cardType, payload, runId: 'r', signature: '' } as const;
    expect(renderToStaticMarkup(<CardView row={row} />), cardType).not.toMatch(
      /\p{Script=Han}|。/u,
    );
  }
  const tag = renderToStaticMarkup(<ChoiceTag label="" text="Blue" />);
  expect(tag).toContain('>Chosen: Blue<');
});
