import type { Message } from '@velto/core/index';
import { ASKING_ROLES, isStopNotice } from '@velto/core/message-rules';
import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { nameRequestedTool } from './tool-name.ts';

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

const tellsOfTurn = (message: Message): boolean => {
  const { role, isIntermediate, isQueued } = message;
  const isOfTurn = /^(assistant|plan|error)$/.test(role) || ASKING_ROLES.has(role) || isStopNotice(message);
  return isOfTurn && !isIntermediate && !isQueued;
};

function textOf({ role, content, said, errorTitle }: Message): string {
  if (role === 'user') return '';
  if (role === 'info') return translateEngineText(content, said);
  if (role !== 'error') return content;
  const parts = errorTitle ? [errorTitle, content.replace(`${errorTitle}: `, '')] : [content];
  return parts.map((part) => translateEngineText(part, said)).join(': ');
}

/**
 * The beginning of what the last turn has left, as plain text: its answer, its question, why it failed or that it was
 * stopped. The answer to an earlier message would read as if all had gone well.
 */
export function getNotificationPreview(messages: readonly Message[]): string {
  const last = messages.findLast(tellsOfTurn);
  const start = last ? textOf(last).slice(0, PREVIEW_SOURCE_LENGTH) : '';
  return MARKS.reduce((text, [mark, replacement]) => text.replace(mark, replacement), start)
    .trim()
    .slice(0, BODY_LENGTH);
}

export function getPermissionNotificationText(request: PermissionRequest): string {
  const { type, toolName, appName } = request;
  if (type === 'admin_approval') return i18n.t('notification.adminApproval', { name: appName || toolName });
  return i18n.t('notification.permission', { name: nameRequestedTool(request) });
}

export const fitNotificationBody = (body: string): string =>
  body.length > BODY_LENGTH ? `${body.slice(0, BODY_LENGTH - 3)}...` : body;
