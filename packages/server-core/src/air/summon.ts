import { mentionedColleagues, turnBriefing } from '@velto/shared/colleagues/briefings';
import { listColleagues } from '@velto/shared/colleagues/storage';
import type { Colleague } from '@velto/shared/colleagues/types';
import type { Workspace } from '@velto/shared/config/types';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { AirHost } from './host.ts';

function findMentioned(root: string, message: string): Colleague[] {
  const mentions = mentionedColleagues(message).map((mention) => mention.toLowerCase());
  const colleagues = mentions.length > 0 ? listColleagues(root) : [];
  const found = mentions.flatMap(
    (mention) =>
      colleagues.find(({ id, name }) => id.toLowerCase() === mention || name.toLowerCase() === mention) ?? [],
  );
  return [...new Set(found)];
}

/**
 * Answers what the agent is to be told ahead of the message. A new session also takes over the model and connectors of
 * the first colleague. Never fails, so that the message is always sent.
 */
export async function summonColleagues(
  host: AirHost,
  { sessionId, workspace, message }: { sessionId: string; workspace: Workspace; message: string },
): Promise<string | undefined> {
  let summoned: Colleague[] = [];
  try {
    summoned = findMentioned(workspace.rootPath, message);
    const [lead] = summoned;
    if (lead && !(await host.getSession(sessionId))?.messages.length) {
      if (lead.model) await host.updateSessionModel(sessionId, workspace.id, lead.model, lead.llmConnection);
      if (lead.sources.length > 0) await host.setSessionSources(sessionId, lead.sources);
    }
  } catch (error) {
    sessionLogger().warn(`A colleague's setup was not taken over by session ${sessionId}:`, error);
  }
  return summoned.map(turnBriefing).join('\n\n') || undefined;
}
