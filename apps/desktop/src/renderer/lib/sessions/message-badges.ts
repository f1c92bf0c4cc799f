import type { ContentBadge } from '@velto/core/index';
import { isRecord } from '@velto/shared/utils/is-record';
import { isOnNetworkShare } from '@velto/ui/markdown/links';
import { readPlanApproval } from './plan-approval.ts';

const COMPACT_COMMAND = /^\/([A-Za-z]+)(?=\s|$)/;
const PLAN_EXECUTION = /^Read the plan at (.+?) and execute it\.?$/i;
const PLAN_PREFIX_LENGTH = 'Read the plan at '.length;

function compactBadge(message: string): ContentBadge[] {
  const [rawText, command] = COMPACT_COMMAND.exec(message) ?? [];
  if (!rawText || command?.toLowerCase() !== 'compact') return [];
  return [{ type: 'command', label: 'Compact', rawText, start: 0, end: rawText.length }];
}

function planBadge(message: string): ContentBadge[] {
  const path = PLAN_EXECUTION.exec(message)?.[1];
  if (!path) return [];
  const start = PLAN_PREFIX_LENGTH;
  const label = path.split(/[\\/]/).at(-1) || 'plan.md';
  return [{ type: 'file', label, rawText: path, filePath: path, start, end: start + path.length }];
}

/** Badges that a message carries by its own wording, around those that its sender found. */
export const withWordingBadges = (message: string, badges: ContentBadge[]): ContentBadge[] => [
  ...compactBadge(message),
  ...badges,
  ...planBadge(message),
];

/**
 * What comes back into the draft: neither the block that an edit adds for the agent, nor the words that accept a plan.
 */
export const getOwnWords = (message: string): string =>
  readPlanApproval(message)?.remark ?? message.replaceAll(/\n<edit_request>\n[^]*?\n<\/edit_request>/g, '');

function readBadge(value: unknown, message: string): ContentBadge[] {
  if (!isRecord(value)) return [];
  const { type, label, start, end, filePath } = value;
  if (typeof type !== 'string' || typeof label !== 'string') return [];
  if (typeof start !== 'number' || typeof end !== 'number' || start < 0 || end < start) return [];
  const rawText = message.slice(start, end);
  const isOpened = typeof filePath === 'string' && !isOnNetworkShare(filePath);
  return [{ type, label, rawText, start, end, ...(isOpened && { filePath }) }];
}

/** The badges that a link brings along. They are stored and drawn for good, so they get no icon of its choosing. */
export function parseBadges(text: string | undefined, message: string): ContentBadge[] | undefined {
  if (!text) return undefined;
  try {
    const badges: unknown = JSON.parse(text);
    return Array.isArray(badges) ? badges.flatMap((badge) => readBadge(badge, message)) : undefined;
  } catch (error) {
    console.warn('[Navigation] Failed to parse badges param:', error);
    return undefined;
  }
}
