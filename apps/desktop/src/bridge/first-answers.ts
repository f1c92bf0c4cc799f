import type { RpcClient } from '@velto/server-core/transport/types';
import { RECONNECTED_CHANNEL, RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { WindowConnection } from './connect-window.ts';

type Question = [channel: string, ...args: unknown[]];

/** In the page's own order: what the rows of the list show is there before the list. */
const firstQuestions = (workspaceId: string): Question[] => [
  [C.workspaces.GET],
  [C.window.GET_WORKSPACE],
  [C.llmConnections.LIST],
  [C.drafts.GET_ALL, { contents: false }],
  [C.input.GET_SEND_MESSAGE_KEY],
  [C.workspace.SETTINGS_GET, workspaceId],
  [C.statuses.LIST, workspaceId],
  [C.labels.LIST, workspaceId],
  [C.skills.GET, workspaceId],
  [C.sources.GET, workspaceId],
  [C.sessions.GET, []],
];

/** The page doesn't listen yet, so after one of these it would never learn that an answer is out of date. */
const CHANGES = [
  C.llmConnections.CHANGED,
  C.drafts.CHANGED,
  C.statuses.CHANGED,
  C.labels.CHANGED,
  C.skills.CHANGED,
  C.sources.CHANGED,
  C.sessions.EVENT,
  RECONNECTED_CHANNEL,
];

/** No push tells of a changed setting. */
const KEPT_MS = 3000;

/**
 * Asks what every page needs for its first drawing, so that the server answers while the page's script still loads.
 * The client that comes back gives each answer to the first who asks the same, and passes everything else on.
 */
export function askAhead({ client, workspaceIds }: WindowConnection): RpcClient {
  const [workspaceId] = workspaceIds();
  if (!workspaceId || client.getConnectionState().mode !== 'local') return client;
  const answers = new Map<string, Promise<unknown>>();
  const forget = () => {
    answers.clear();
    for (const stop of stops.splice(0)) stop();
  };
  const stops = CHANGES.map((channel) => client.on(channel, forget));
  setTimeout(forget, KEPT_MS);
  for (const question of firstQuestions(workspaceId)) {
    const answer = client.invoke(...question);
    answers.set(JSON.stringify(question), answer);
    answer.catch(forget);
  }

  const take = (question: Question) => {
    if (workspaceIds()[0] !== workspaceId) forget();
    if (answers.size === 0) return undefined;
    const key = JSON.stringify(question);
    const answer = answers.get(key);
    answers.delete(key);
    return answer;
  };
  return {
    invoke: (...question) => take(question) ?? client.invoke(...question),
    on: (channel, callback) => client.on(channel, callback),
    handleCapability: (channel, handler) => client.handleCapability(channel, handler),
  };
}
