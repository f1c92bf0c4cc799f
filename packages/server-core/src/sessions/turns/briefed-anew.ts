import { briefing } from '@velto/shared/colleagues/briefings';
import { readColleague } from '@velto/shared/colleagues/storage';
import type { ManagedSession } from '../types.ts';
import { isBriefed, isCommand, sinceCleared } from '../records/message-records.ts';

/** "/clear" also takes what a colleague was told ahead of the chat, which goes on under the colleague's name. */
export function briefedAnew({ colleagueId, messages, workspace }: ManagedSession): string | undefined {
  const isCleared = sinceCleared(messages).length < messages.length;
  if (!colleagueId || !isCleared || isBriefed(messages, isCommand)) return undefined;
  const colleague = readColleague(workspace.rootPath, colleagueId);
  return colleague ? briefing(colleague) : undefined;
}
