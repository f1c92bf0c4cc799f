import { startFakeModelServer, type FakeModelServer, type ModelProtocol } from './fake-model-server.ts';
import { pieces, type Responder, type ScriptedTurn } from './scripted-turn.ts';

const event = (type: string, fields: object) => `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;

const itemOf = ({ text = '' }: ScriptedTurn) => ({
  type: 'message',
  id: 'msg_fake',
  role: 'assistant',
  status: 'completed',
  content: [{ type: 'output_text', text, annotations: [] }],
});

const responseOf = (turn: ScriptedTurn) => ({
  id: 'resp_fake',
  status: 'completed',
  output: [itemOf(turn)],
  usage: { input_tokens: turn.usage?.input ?? 100, output_tokens: turn.usage?.output ?? 20 },
});

const place = { output_index: 0, content_index: 0, item_id: 'msg_fake' };

const protocol: ModelProtocol = {
  isModelCall: ({ method, path }) => method === 'POST' && /\/responses(\?|$)/.test(path),
  stream: (turn) => [
    event('response.output_item.added', { ...place, item: { ...itemOf(turn), content: [] } }),
    event('response.content_part.added', { ...place, part: { type: 'output_text', text: '' } }),
    ...pieces(turn.text ?? '', turn.pieceSize).map((delta) => event('response.output_text.delta', { ...place, delta })),
    event('response.output_item.done', { ...place, item: itemOf(turn) }),
    event('response.completed', { response: responseOf(turn) }),
  ],
  whole: responseOf,
  error: (turn) => ({ error: { message: turn.errorMessage ?? `Fake error ${turn.status}` } }),
  other: () => undefined,
};

/** An OpenAI-style Responses API on loopback. It answers with text only, never with tool calls. */
export const startFakeResponses = (respond?: Responder): Promise<FakeModelServer> =>
  startFakeModelServer(protocol, respond);
