import { startFakeModelServer, type FakeModelServer, type ModelProtocol } from './fake-model-server.ts';
import { pieces, type RecordedRequest, type Responder, type ScriptedTurn } from './scripted-turn.ts';

export const FAKE_OPENAI_MODELS = ['fake-large', 'fake-small'];

let counter = 0;
const data = (value: unknown) => `data: ${JSON.stringify(value)}\n\n`;
const finishReason = (turn: ScriptedTurn) => turn.stopReason ?? (turn.tools?.length ? 'tool_calls' : 'stop');

const toolCalls = (turn: ScriptedTurn) =>
  (turn.tools ?? []).map((tool, index) => ({
    index,
    id: tool.id ?? `call_fake${++counter}`,
    type: 'function',
    function: { name: tool.name, arguments: JSON.stringify(tool.input) },
  }));

function usage(turn: ScriptedTurn) {
  const prompt_tokens = turn.usage?.input ?? 100;
  const completion_tokens = turn.usage?.output ?? 20;
  return { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens };
}

function streamChat(turn: ScriptedTurn, request: RecordedRequest): string[] {
  const base = {
    id: `chatcmpl-fake${++counter}`,
    object: 'chat.completion.chunk',
    created: 1_700_000_000,
    model: request.body.model,
  };
  const chunk = (delta: Record<string, unknown>, finish_reason: string | null = null) =>
    data({ ...base, choices: [{ index: 0, delta, finish_reason }] });
  const calls = toolCalls(turn).flatMap((call) => [
    chunk({ tool_calls: [{ ...call, function: { ...call.function, arguments: '' } }] }),
    ...pieces(call.function.arguments, 40).map((part) =>
      chunk({ tool_calls: [{ index: call.index, function: { arguments: part } }] }),
    ),
  ]);
  return [
    chunk({ role: 'assistant', content: '' }),
    ...pieces(turn.text ?? '', turn.pieceSize).map((content) => chunk({ content })),
    ...calls,
    chunk({}, finishReason(turn)),
    data({ ...base, choices: [], usage: usage(turn) }),
    'data: [DONE]\n\n',
  ];
}

const protocol: ModelProtocol = {
  isModelCall: (request) => request.method === 'POST' && /\/chat\/completions(\?|$)/.test(request.path),
  stream: streamChat,
  whole: (turn, request) => ({
    id: `chatcmpl-fake${++counter}`,
    object: 'chat.completion',
    created: 1_700_000_000,
    model: request.body.model,
    choices: [
      {
        index: 0,
        finish_reason: finishReason(turn),
        message: {
          role: 'assistant',
          content: turn.text ?? null,
          ...(turn.tools?.length
            ? { tool_calls: toolCalls(turn).map(({ id, type, function: called }) => ({ id, type, function: called })) }
            : {}),
        },
      },
    ],
    usage: usage(turn),
  }),
  error: (turn) => ({
    error: { message: turn.errorMessage ?? `Fake error ${turn.status}`, type: 'fake_error', code: turn.status },
  }),
  other: (request) =>
    /\/models(\?|$)/.test(request.path)
      ? {
          object: 'list',
          data: FAKE_OPENAI_MODELS.map((id) => ({ id, object: 'model', created: 1_700_000_000, owned_by: 'fake' })),
        }
      : undefined,
};

/** An OpenAI-style chat-completions API on loopback; its base URL includes the version. */
export async function startFakeOpenAi(respond?: Responder): Promise<FakeModelServer> {
  const server = await startFakeModelServer(protocol, respond);
  return { ...server, url: `${server.url}/v1` };
}
