/*
 * Keeps one module-wide summary of the latest request: its address and adapter, the ids of its
 * tool calls and the sizes of its history. A new request overwrites it. The lookup gives it back
 * for exactly the same address and for at most thirty seconds, so an old request isn't taken for
 * the cause of a new refusal.
 */
import { recordsOf } from './adapters/json-lists.ts';
import type { ApiAdapter } from './adapters/api-adapter.ts';
import type { JsonObject } from './metadata-fields.ts';

/** The shape of the last request, to explain a refusal that says nothing. It never holds what was sent. */
interface OutgoingRequestSummary {
  url: string;
  adapter: string;
  preparedAt: number;
  toolCallIds: string[];
  toolResults: number;
  historyLength: number;
}

const MAX_AGE_MS = 30_000;
let lastOutgoingRequest: OutgoingRequestSummary | undefined;

function describeHistory(adapter: ApiAdapter['name'], body: JsonObject) {
  // Here the zeros mean "not counted", not that the history was empty.
  if (adapter === 'anthropic') return { ids: [], toolResults: 0, history: [] };
  if (adapter === 'openai') {
    const history = recordsOf(body.messages);
    const calls = history
      .filter(({ role }) => role === 'assistant')
      .flatMap((message) => recordsOf(message.tool_calls));
    const toolResults = history.filter(({ role }) => role === 'tool').length;
    return { ids: calls.map((call) => call.id), toolResults, history };
  }
  // Every adapter but the two above is read this way: calls and their results are entries of one
  // flat list.
  const history = recordsOf(body.input);
  const calls = history.filter(({ type }) => type === 'function_call');
  const toolResults = history.filter(({ type }) => type === 'function_call_output').length;
  return { ids: calls.map((call) => call.call_id), toolResults, history };
}

export function rememberLastOutgoingRequest(url: string, body: JsonObject, { name }: ApiAdapter): void {
  const { ids, toolResults, history } = describeHistory(name, body);
  // A call whose id is no string is left out, so this list can be shorter than the number of
  // calls.
  const toolCallIds = ids.filter((id) => typeof id === 'string');
  const counts = { toolCallIds, toolResults, historyLength: history.length };
  lastOutgoingRequest = { url, adapter: name, preparedAt: Date.now(), ...counts };
}

export function getLastOutgoingRequest(url: string): OutgoingRequestSummary | undefined {
  if (lastOutgoingRequest?.url !== url) return undefined;
  return Date.now() - lastOutgoingRequest.preparedAt <= MAX_AGE_MS ? lastOutgoingRequest : undefined;
}
