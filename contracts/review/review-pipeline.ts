// One step of the review loop for a single-file package: deliver it, ask again, or give up.
import { MAX_PAGE_BYTES } from '../limits.ts';
import {
  type AppPackageExtraction,
  extractAppPackage,
  type KivoAppPackage,
} from '../markers/app-package.ts';
import { buildOutputFormatErrorPrompt } from '../markers/feedback-texts.ts';
import { decideReviewAction, type ReviewResult, reviewPackage } from './review.ts';
import { MAX_REVIEW_ROUNDS, PIPELINE_SCHEMA_VERSION } from './review-rules.ts';
import { buildValidationFeedback } from './review-texts.ts';

/** What a delivering round hands to the installer. */
interface IcpOutput {
  schema_version: string;
  task_id: string;
  app_id: string;
  package: KivoAppPackage;
  review_rounds: number;
  quality_score?: number;
}

interface ReviewStep {
  action: 'deliver' | 'fallback' | 'retry';
  output?: IcpOutput;
  review?: ReviewResult;
  feedbackMessage?: string;
  parseResult?: AppPackageExtraction;
}

interface Round {
  context: { operation: string; appId: string; maxHtmlSize?: number };
  round: number;
  previousReview?: ReviewResult;
}

const PASSED_SCORE = 20;

export function reviewAgentReply(request: Round & { responseText: string }): ReviewStep {
  const parseResult = extractAppPackage(request.responseText);
  if (parseResult.package) {
    const { html = '', ...packageMeta } = parseResult.package;
    return { ...reviewPackageRound({ ...request, html, packageMeta }), parseResult };
  }
  if (request.round >= MAX_REVIEW_ROUNDS) return { action: 'fallback', parseResult };
  const feedbackMessage = buildOutputFormatErrorPrompt(parseResult);
  return { action: 'retry', feedbackMessage, parseResult };
}

export function reviewPackageRound(
  request: Round & { html: string; packageMeta: Omit<KivoAppPackage, 'html'> },
): ReviewStep {
  const { html, packageMeta, context, round, previousReview } = request;
  const taskId = `${context.operation}_${context.appId}_pipeline`;
  const review = reviewPackage(taskId, html, packageMeta.manifest, context, round, previousReview);
  switch (decideReviewAction(review).action) {
    case 'deliver': {
      const output = buildPipelineOutput(taskId, { ...packageMeta, html }, round, PASSED_SCORE);
      return { action: 'deliver', output, review };
    }
    case 'fallback':
      return { action: 'fallback', review };
    case 'review':
      return { action: 'retry', review, feedbackMessage: buildValidationFeedback(review, round) };
  }
}

export function reviewPackageOnce(app: KivoAppPackage, operation: string): ReviewStep {
  const { html, ...packageMeta } = app;
  const context = { operation, appId: app.manifest.id, maxHtmlSize: MAX_PAGE_BYTES };
  return reviewPackageRound({ html, packageMeta, context, round: 1 });
}

function buildPipelineOutput(
  taskId: string,
  app: KivoAppPackage,
  rounds = 1,
  qualityScore?: number,
): IcpOutput {
  return {
    schema_version: PIPELINE_SCHEMA_VERSION,
    task_id: taskId,
    app_id: app.manifest.id,
    package: app,
    review_rounds: rounds,
    ...(qualityScore !== undefined && { quality_score: qualityScore }),
  };
}
