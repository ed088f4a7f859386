import { expect, test } from 'vitest';
import { type CreateRule, renderCreateRules } from './create-rules.ts';

test('each form of the create rules states its purpose', () => {
  const rules: CreateRule[] = [
    { id: 'CR1', title: 'One', must: ['a', 'b'], never: ['x', 'y'], severity: 'error' },
    { id: 'CR2', title: 'Two', must: ['c'], never: [], severity: 'error' },
  ];
  expect(renderCreateRules(rules, 'memory')).toBe(
    '### CR1. One\n- MUST: a\n- MUST: b\n- NEVER: x\n- NEVER: y\n\n### CR2. Two\n- MUST: c\n',
  );
  expect(renderCreateRules(rules, 'prompt')).toBe(
    '## Functional Rules (violation = sandbox failure)\n- **CR1 One:** a; b. NO x.\n- **CR2 Two:** c. ',
  );
  expect(renderCreateRules(rules, 'checklist')).toBe(
    '## Self-Check (before delivery)\n☐ CR1: a\n☐ CR1: b\n☐ CR2: c',
  );
  expect(renderCreateRules(rules, 'reminder')).toBe('CR1: a; b | CR2: c');
});
