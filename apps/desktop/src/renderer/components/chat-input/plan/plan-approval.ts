import { i18n } from '@velto/shared/i18n/instance';
import { coerceInputText } from '../../../lib/drafts/input-text.ts';

interface BuildPlanApprovalMessageOptions {
  planPath?: string;
  draftInput?: unknown;
}

/** The message that accepts a plan, with what stood in the input as further context. */
export function buildPlanApprovalMessage({ draftInput }: BuildPlanApprovalMessageOptions = {}): string {
  const draft = coerceInputText(draftInput).trim();
  const approved = i18n.t('plan.approved');
  return draft ? `${approved}\n\n---\n\n**${i18n.t('plan.additionalUserContext')}**\n\n${draft}` : approved;
}
