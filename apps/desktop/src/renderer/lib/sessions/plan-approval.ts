import type { ContentBadge } from '@velto/core/index';
import { i18n } from '@velto/shared/i18n/instance';
import { coerceInputText } from '../drafts/input-text.ts';

interface BuildPlanApprovalMessageOptions {
  planPath?: string;
  draftInput?: unknown;
}

const remarkHeading = () => `---\n\n**${i18n.t('plan.additionalUserContext')}**`;

/** The message that accepts a plan, with what stood in the input as further context. */
export function buildPlanApprovalMessage({ draftInput }: BuildPlanApprovalMessageOptions = {}): string {
  const draft = coerceInputText(draftInput).trim();
  const approved = i18n.t('plan.approved');
  return draft ? `${approved}\n\n${remarkHeading()}\n\n${draft}` : approved;
}

/** What the user added to an accepted plan, and the heading above it as a badge; null for any other message. */
export function readPlanApproval(message: string): { remark: string; badges: ContentBadge[] } | null {
  const approved = i18n.t('plan.approved');
  if (message === approved) return { remark: '', badges: [] };
  const rawText = remarkHeading();
  const start = approved.length + 2;
  const end = start + rawText.length;
  if (!message.startsWith(`${approved}\n\n${rawText}\n\n`)) return null;
  const label = i18n.t('plan.additionalUserContext');
  return { remark: message.slice(end + 2), badges: [{ type: 'context', label, rawText, start, end }] };
}
