import { say } from '../../i18n/say.ts';
import type { ActionDraft, ErrorDraft } from './typed-error.ts';

export const COMPACT: ActionDraft = { key: 'c', label: say('engine.action.compact'), command: '/compact' };

export const CONTEXT_FULL = {
  code: 'invalid_request',
  title: say('engine.context.fullTitle'),
  message: say('engine.context.full'),
  details: [say('engine.context.compact'), say('engine.context.startNew')],
  actions: [COMPACT],
  canRetry: false,
} as const satisfies ErrorDraft;

export const DECLINED = {
  code: 'invalid_request',
  title: say('engine.invalidRequest.declinedTitle'),
  message: say('engine.invalidRequest.declined'),
  actions: [],
  canRetry: false,
} as const satisfies ErrorDraft;
