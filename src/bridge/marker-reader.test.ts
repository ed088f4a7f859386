import { expect, test } from 'vitest';
import { MarkerReader } from './marker-reader.ts';

const probe = '<!--KIVO_PROBE:{"appId":"a"}-->';

test('a marker that the model only quotes is told apart, however the text is cut', () => {
  const long = 'x'.repeat(3000);
  const cases: [text: string, isQuoted: boolean][] = [
    [`Ready. ${probe}`, false],
    [`\`code\` and \`\`more \` code\`\` ${probe}`, false],
    [`\`\`\`html\n<p>\n\`\`\`\n${probe}`, false],
    [`An open \` tick.\n\n${probe}`, false],
    [`1. \`\`\`\n   <p>\n   \`\`\`\n2. ${probe}`, false],
    [`${long}${probe}`, false],
    [`The source:\n\`\`\`html\n<p>\n\n${probe}\n</p>`, true],
    [`~~~\n\`\`\`\n~~\n${probe}`, true],
    [`\`\`\`\`\n\`\`\`\n\`\`\`js\n${probe}`, true],
    [`\`\`\`html\n${long}${probe}`, true],
    [`\`\`\`<!--KIVO_STEP-->\n${probe}`, true],
    [`It says \`${probe}\``, true],
    [`It says \`\`\n${probe} \`\``, true],
    [`> ${probe}`, true],
    [`    ${probe}`, true],
  ];
  for (const [text, isQuoted] of cases) {
    for (const size of [1, 7, text.length]) {
      const reader = new MarkerReader();
      const pieces = text.match(new RegExp(`[^]{1,${size}}`, 'g')) ?? [];
      const markers = pieces.flatMap((piece) => reader.take(piece));
      expect(markers.at(-1), `${text.slice(0, 40)} by ${size}`).toEqual({
        name: 'KIVO_PROBE',
        payload: '{"appId":"a"}',
        isQuoted,
      });
    }
  }
});
