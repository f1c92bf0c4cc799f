import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { CreateSessionOptions, Session } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import type { RecordedRequest } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { WatchingWindow } from './watching-window.ts';

export type ChatServer = Awaited<ReturnType<typeof startChatServer>>;

/** Titles and summaries are asked of the same model; only a conversation's own requests carry tools. */
export const isTurn = ({ body }: RecordedRequest) => Boolean((body.tools as unknown[] | undefined)?.length);

/** A real server in a home of its own, with real agents whose model answers "question-N" with "answer-N". */
export async function startChatServer(protocol: 'anthropic' | 'openai') {
  const home = makeTestHome();
  const model = await (protocol === 'openai' ? startFakeOpenAi() : startFakeAnthropic());
  model.respond((request) => {
    const number = JSON.stringify(request.body.messages)
      .match(/(?<=question-)\d+/g)
      ?.at(-1);
    return { text: isTurn(request) ? `answer-${number}` : 'The gist of it' };
  });
  await seedConnection(home, model.url, protocol);
  const server = await startTestServer(home);
  const lobby = await server.connect();
  const [workspace] = (await lobby.invoke(C.workspaces.GET)) as [{ id: string; rootPath: string }];
  lobby.destroy();
  const window = new WatchingWindow(await server.connect(workspace.id));

  return {
    server,
    model,
    window,
    workspaceId: workspace.id,
    workspaceRoot: workspace.rootPath,
    create: (options?: CreateSessionOptions) => window.invoke<Session>(C.sessions.CREATE, workspace.id, options),
    load: (sessionId: string) => window.invoke<Session>(C.sessions.GET_MESSAGES, sessionId),
    /** Resolves with all that the model was sent for the answer. */
    async ask(sessionId: string, number: number): Promise<string> {
      window.follow(await this.load(sessionId));
      await window.invoke(C.sessions.SEND_MESSAGE, sessionId, `question-${number}`);
      const events = window.events.get(sessionId)!;
      await window.until(() => events.some(({ type }) => type === 'complete'), `for answer ${number}`);
      const last = window.session(sessionId).messages.at(-1)?.content;
      if (last !== `answer-${number}`) throw new Error(`Question ${number} was answered with: ${last}`);
      return JSON.stringify(model.requests.findLast(isTurn)?.body.messages);
    },
    async close(): Promise<void> {
      window.client.destroy();
      await server.stop();
      await model.close();
      home.dispose();
    },
  };
}

/** The questions and answers in what a model was sent, as in "q1 a1 q2". */
export const turnsIn = (sent: string): string =>
  [...sent.matchAll(/(q)uestion-(\d+)|(a)nswer-(\d+)/g)].map((match) => match.slice(1).join('')).join(' ');
