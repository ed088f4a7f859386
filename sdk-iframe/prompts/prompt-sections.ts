// The parts of a prompt that depend on the request. Each is a list of lines, empty if it is absent.
import {
  stripUserChoiceWaitWrapper,
  userAskedToChooseBeforeActing,
} from '../../contracts/authoring/request-text.ts';
import { sanitizeTranscriptContext } from '../../contracts/authoring/run-request.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { extractGitRepoHints, extractReferenceUrls } from './source-references.ts';

export function formatTranscriptContext(transcript: unknown): string[] {
  const lines = sanitizeTranscriptContext(transcript).map(
    ({ role, text }) => `${role === 'user' ? 'User' : 'Assistant'}: ${text}`,
  );
  return lines.length > 0
    ? ['', 'Visible prior transcript context (continuity only):', ...lines]
    : [];
}

export function referenceDiscoveryBlock(
  prompt: string,
  localReferences: readonly { path: string }[] = [],
): string[] {
  const detected = Object.entries({
    URL: extractReferenceUrls(prompt),
    'Git/repo': extractGitRepoHints(prompt),
    local: localReferences.map(({ path }) => path),
  }).filter(([, list]) => list.length > 0);
  if (detected.length === 0) return [];
  return [
    'REFERENCE DISCOVERY - REQUIRED WHEN SOURCE MATERIAL IS PRESENT:',
    '- The user provided source material. Do not invent the app before a focused inspection of it.',
    '- create prepare records the references in .kivostrell-source-discovery.json.',
    '- After prepare, inspect only the evidence that the product needs: README and package metadata, entry points, screenshots or page structure, the local start command, routes, deployment shape.',
    '- Never modify the sources, and run no contributor workflows, tests, code indexers or unrelated agent rule files.',
    ...detected.map(([kind, list]) => `- Detected ${kind} references: ${list.join(', ')}`),
    '',
  ];
}

const choiceWaitRule: Record<Locale, string> = {
  en: 'The user has asked to see a few options first and to choose: output a card:ask with 2 or 3 concrete options, then end the turn and wait for the choice.',
  zh: '用户明确要求先看几个选项再自己选：必须先输出包含 2 到 3 个具体选项的 card:ask，然后结束本轮，等待用户选择。',
};

export function userChoiceWaitBlock(prompt: string, locale: Locale = 'zh'): string[] {
  if (!userAskedToChooseBeforeActing(prompt)) return [];
  return [
    '',
    'USER CHOICE WAIT OVERRIDE:',
    choiceWaitRule[locale],
    `用户原话：${stripUserChoiceWaitWrapper(prompt)}`,
  ];
}

/** `heading` stands before the evidence. */
export function formatDebugEvidenceBlock(heading: string[], evidence: unknown): string[] {
  if (evidence === undefined || evidence === null) return [];
  return ['', ...heading, toIndentedJson(evidence).slice(0, 7000)];
}

export function toIndentedJson(value: unknown): string {
  try {
    return JSON.stringify(value, null, 2) ?? '';
  } catch {
    return String(value);
  }
}

export const formatStateCapsule = (capsule: string | undefined): string[] =>
  capsule ? ['', capsule.slice(0, 8000)] : [];
