import type { ContentBadge } from '@velto/core/index';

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
  const label = path.split('/').at(-1) || 'plan.md';
  return [{ type: 'file', label, rawText: path, filePath: path, start, end: start + path.length }];
}

/** Badges that a message carries by its own wording, around those that its sender found. */
export const withWordingBadges = (message: string, badges: ContentBadge[]): ContentBadge[] => [
  ...compactBadge(message),
  ...badges,
  ...planBadge(message),
];
