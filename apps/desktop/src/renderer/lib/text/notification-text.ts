import type { Message } from '@velto/core/index';
import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import { i18n } from '@velto/shared/i18n/instance';

export const BODY_LENGTH = 100;
/** Enough to have a body's worth of text left once the marks are gone. */
const PREVIEW_SOURCE_LENGTH = 200;

const MARKS: ReadonlyArray<[RegExp, string]> = [
  [/```\w*/g, ''],
  [/!?\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/^\s*(?:#{1,6}|>|[-*+]|\d+\.)\s+/gm, ''],
  [/\*\*|__|~~|[*`]/g, ''],
  [/\s+/g, ' '],
];

/** The beginning of the last answer, as plain text. */
export function getNotificationPreview(messages: readonly Message[]): string {
  const answer = messages.findLast(({ role, isIntermediate }) => /^(assistant|plan)$/.test(role) && !isIntermediate);
  const start = answer?.content.slice(0, PREVIEW_SOURCE_LENGTH) ?? '';
  return MARKS.reduce((text, [mark, replacement]) => text.replace(mark, replacement), start)
    .trim()
    .slice(0, BODY_LENGTH);
}

export function getPermissionNotificationText({ type, toolName, appName }: PermissionRequest): string {
  return type === 'admin_approval'
    ? i18n.t('notification.adminApproval', { name: appName || toolName })
    : i18n.t('notification.permission', { name: toolName });
}

export const fitNotificationBody = (body: string): string =>
  body.length > BODY_LENGTH ? `${body.slice(0, BODY_LENGTH - 3)}...` : body;
