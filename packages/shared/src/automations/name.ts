import { cutName } from '../utils/read-name.ts';
import { UNSPACED } from '../utils/unspaced.ts';
import { isAction } from './action-schema.ts';
import { DEFAULT_WEBHOOK_METHOD } from './constants.ts';
import type { AutomationMatcher } from './schema.ts';

const MAX_LENGTH = 40;
const MENTION = new RegExp(`@([^\\s${UNSPACED}]+)`, 'u');

const shorten = (text: string) => (text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}...` : text);

/** What an automation is called in lists, histories and the sessions that it starts. */
export function deriveAutomationName(event: string, matcher: Pick<AutomationMatcher, 'name' | 'actions'>): string {
  if (matcher.name) return cutName(matcher.name);
  const [action] = matcher.actions;
  if (!action) return event;
  if (isAction(action, 'webhook')) return shorten(`Webhook ${action.method ?? DEFAULT_WEBHOOK_METHOD} ${action.url}`);
  if (isAction(action, 'flow')) return `Flow: ${action.flow}`;
  if (isAction(action, 'air')) return `Air group: ${action.group}`;
  if (isAction(action, 'deny')) {
    const reason = action.reason?.trim();
    return reason ? `Deny: ${shorten(reason)}` : `Deny ${event}`;
  }
  if (!isAction(action, 'prompt')) return event;
  // Windows name the file as it is written, where the text may be missing.
  const prompt = action.prompt ?? '';
  const mention = MENTION.exec(prompt)?.[1];
  return mention ? `${mention} prompt` : shorten(prompt);
}
