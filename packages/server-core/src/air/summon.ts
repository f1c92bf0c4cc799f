/*
 * Turns the colleagues mentioned in a chat message into a briefing for the agent and, when the
 * session has no messages yet, into settings of that session. The first one found leads: only its
 * model, connection and sources are applied through the host, while everyone found adds to the
 * briefing.
 */
import { compact } from '@velto/shared/utils/compact';
import { mentionedColleagues, turnBriefing } from '@velto/shared/colleagues/briefings';
import { listColleagues } from '@velto/shared/colleagues/storage';
import type { Colleague } from '@velto/shared/colleagues/types';
import type { Workspace } from '@velto/shared/config/types';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { AirHost } from './host.ts';

/**
 * Keeps the order of the mentions, and drops those that match no id or name. The list is read
 * once, so someone mentioned by both id and name is the same object twice and the Set keeps one.
 */
function findMentioned(root: string, message: string): Colleague[] {
  const mentions = mentionedColleagues(message).map((mention) => mention.toLowerCase());
  const colleagues = mentions.length > 0 ? listColleagues(root) : [];
  const found = mentions.flatMap(
    (mention) =>
      colleagues.find(({ id, name }) => id.toLowerCase() === mention || name.toLowerCase() === mention) ?? [],
  );
  return [...new Set(found)];
}

interface Summons {
  /** What the agent is to be told ahead of the message. */
  context?: string;
  /** What a new session took over from the first colleague. */
  setup?: Pick<Partial<Colleague>, 'model' | 'llmConnection' | 'sources'>;
}

type Target = { sessionId: string; workspace: Workspace };

async function takeOver(host: AirHost, { sessionId, workspace }: Target, { model, llmConnection, sources }: Colleague) {
  if (model) await host.updateSessionModel(sessionId, workspace.id, model, llmConnection);
  if (sources.length > 0) await host.setSessionSources(sessionId, sources);
  // The colleague's own connection may be gone.
  const asked = model && (await host.getSession(sessionId))?.llmConnection;
  // Reports the connection the session really has after the update, not the one requested.
  return compact({ model, llmConnection: asked, sources: sources.length > 0 ? sources : undefined });
}

/** Never fails, so that the message is always sent. */
export async function summonColleagues(host: AirHost, target: Target & { message: string }): Promise<Summons> {
  const { sessionId, workspace, message } = target;
  let summoned: Colleague[] = [];
  let setup: Summons['setup'];
  try {
    // Assigned before the host is asked, so a failed takeover still leaves the briefings for the
    // context.
    summoned = findMentioned(workspace.rootPath, message);
    const [lead] = summoned;
    // A session the host doesn't find counts as new too.
    const isNew = lead && !(await host.getSession(sessionId))?.messages.length;
    if (isNew) setup = await takeOver(host, target, lead);
  } catch (error) {
    sessionLogger().warn(`A colleague's setup was not taken over by session ${sessionId}:`, error);
  }
  return { context: summoned.map(turnBriefing).join('\n\n') || undefined, setup };
}
