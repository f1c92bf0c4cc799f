import { startFakeModelServer, type FakeModelServer, type ModelProtocol } from './fake-model-server.ts';
import { pieces, type RecordedRequest, type Responder, type ScriptedTurn } from './scripted-turn.ts';

const FAKE_ANTHROPIC_MODELS = ['claude-opus-4-8', 'claude-sonnet-4-6', 'claude-haiku-4-5'];

let counter = 0;
const nextId = (prefix: string) => `${prefix}_fake${(++counter).toString(36).padStart(6, '0')}`;

type Block = { type: string } & Record<string, unknown>;

function blocksOf(turn: ScriptedTurn): Block[] {
  const blocks: Block[] = [];
  if (turn.thinking) blocks.push({ type: 'thinking', thinking: turn.thinking, signature: 'fake' });
  if (turn.text) blocks.push({ type: 'text', text: turn.text });
  for (const tool of turn.tools ?? []) {
    blocks.push({ type: 'tool_use', id: tool.id ?? nextId('toolu'), name: tool.name, input: tool.input });
  }
  return blocks;
}

function message(turn: ScriptedTurn, request: RecordedRequest, content: Block[]) {
  return {
    id: nextId('msg'),
    type: 'message',
    role: 'assistant',
    model: request.body.model ?? FAKE_ANTHROPIC_MODELS[0],
    content,
    stop_reason: null as string | null,
    stop_sequence: null,
    usage: {
      input_tokens: turn.usage?.input ?? 100,
      output_tokens: 1,
      cache_read_input_tokens: turn.usage?.cacheRead ?? 0,
      cache_creation_input_tokens: turn.usage?.cacheCreation ?? 0,
    },
  };
}

const stopReason = (turn: ScriptedTurn) => turn.stopReason ?? (turn.tools?.length ? 'tool_use' : 'end_turn');
const event = (data: { type: string } & Record<string, unknown>) =>
  `event: ${data.type}\ndata: ${JSON.stringify(data)}\n\n`;

function streamBlock(block: Block, index: number, turn: ScriptedTurn): string[] {
  const delta = (part: Record<string, unknown>) => event({ type: 'content_block_delta', index, delta: part });
  const start = (content_block: Block) => event({ type: 'content_block_start', index, content_block });
  const stop = event({ type: 'content_block_stop', index });
  if (block.type === 'text') {
    const parts = pieces(block.text as string, turn.pieceSize);
    return [start({ type: 'text', text: '' }), ...parts.map((text) => delta({ type: 'text_delta', text })), stop];
  }
  if (block.type === 'thinking') {
    const parts = pieces(block.thinking as string, turn.pieceSize);
    return [
      start({ type: 'thinking', thinking: '', signature: '' }),
      ...parts.map((thinking) => delta({ type: 'thinking_delta', thinking })),
      delta({ type: 'signature_delta', signature: 'fake' }),
      stop,
    ];
  }
  const parts = pieces(JSON.stringify(block.input), 40);
  return [
    start({ ...block, input: {} }),
    ...parts.map((partial_json) => delta({ type: 'input_json_delta', partial_json })),
    stop,
  ];
}

const protocol: ModelProtocol = {
  isModelCall: (request) => request.method === 'POST' && /^\/v1\/messages(\?|$)/.test(request.path),
  stream: (turn, request) => [
    event({ type: 'message_start', message: message(turn, request, []) }),
    ...blocksOf(turn).flatMap((block, index) => streamBlock(block, index, turn)),
    event({
      type: 'message_delta',
      delta: {
        stop_reason: stopReason(turn),
        stop_sequence: null,
        ...(turn.refusedFor && { stop_details: { type: 'refusal', category: turn.refusedFor } }),
      },
      usage: { output_tokens: turn.usage?.output ?? 20 },
    }),
    event({ type: 'message_stop' }),
  ],
  whole: (turn, request) => ({ ...message(turn, request, blocksOf(turn)), stop_reason: stopReason(turn) }),
  error: (turn) => ({
    type: 'error',
    error: {
      type: errorTypes[turn.status ?? 500] ?? 'api_error',
      message: turn.errorMessage ?? `Fake error ${turn.status}`,
    },
  }),
  other: (request) => {
    if (request.path.startsWith('/v1/messages/count_tokens')) return { input_tokens: 100 };
    if (!request.path.startsWith('/v1/models')) return undefined;
    const data = FAKE_ANTHROPIC_MODELS.map((id) => ({
      type: 'model',
      id,
      display_name: id,
      created_at: '2026-01-01T00:00:00Z',
    }));
    return { data, has_more: false, first_id: data[0]?.id, last_id: data.at(-1)?.id };
  },
};

const errorTypes: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

/** A Messages API on loopback whose answers a test writes. */
export function startFakeAnthropic(respond?: Responder): Promise<FakeModelServer> {
  return startFakeModelServer(protocol, respond);
}
