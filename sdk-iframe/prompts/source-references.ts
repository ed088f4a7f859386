// The web addresses and repositories that a request points at.
import { MAX_ATTACHMENTS } from '../../contracts/authoring/run-request.ts';

const webAddress = /\bhttps?:\/\/[^\s<>"'`，。；、\u4e00-\u9fff]+/gi;
const trailingMarks = /(?<![)\]}】.,;:!?！？])[)\]}】.,;:!?！？]+$/;
const repositoryWords = /\b(?:git|github|repo|repository)\b|仓库|代码库|开源项目|项目代码/i;
const repositoryAddress = /(?:git@github\.com:|https?:\/\/github\.com\/)([\w.-]+\/[\w.-]+)/gi;
const ownerAndName = /\b[\w.-]{1,100}\/[\w.-]{1,100}\b/g;

const distinct = (texts: readonly string[]) =>
  [...new Set(texts.map((text) => text.trim().replace(trailingMarks, '')))].filter(Boolean);

const findUrls = (prompt: string) => prompt.match(webAddress) ?? [];

function findRepositories(prompt: string): string[] {
  if (!repositoryWords.test(prompt)) return [];
  const addressed = Array.from(prompt.matchAll(repositoryAddress), ([, name = '']) => name);
  const named = prompt.replace(webAddress, ' ').match(ownerAndName) ?? [];
  return [...addressed, ...named.filter((name) => !/^github\.com\//i.test(name))];
}

export const extractReferenceUrls = (prompt: string): string[] =>
  distinct(findUrls(prompt)).slice(0, 5);

export const extractGitRepoHints = (prompt: string): string[] =>
  distinct(distinct(findRepositories(prompt)).map((name) => name.replace(/\.git$/, ''))).slice(
    0,
    5,
  );

/** What a create prepare records for the agent. */
export function extractSourceReferenceHints(
  prompt: string,
  references: readonly { path: string }[],
): string[] {
  const mentioned = distinct([...findUrls(prompt), ...findRepositories(prompt)]);
  return [...mentioned, ...references.map(({ path }) => path)].slice(0, MAX_ATTACHMENTS);
}
