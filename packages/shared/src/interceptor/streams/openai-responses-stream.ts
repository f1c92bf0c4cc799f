import { isRecord } from '../../utils/is-record.ts';
import { debugLog } from '../debug-log.ts';
import { parseObject, takeMetadata, type JsonObject } from '../metadata-fields.ts';
import { createLineTransform, dataLine, forDataLines } from './line-transform.ts';

const DEBUG_SSE_RAW = process.env.VELTO_DEBUG_SSE_RAW === '1';
const RAW_LIMIT = 4000;
const UNNAMED = 'response:function_call';

/** Cleans the two events that carry a call's whole arguments; the agent takes a call from the last of them. */
function processData(data: string): string {
  if (DEBUG_SSE_RAW) debugLog(`[SSE RAW IN  openai-responses] ${data.slice(0, RAW_LIMIT)}`);
  const cleaned = cleanEvent(data);
  if (DEBUG_SSE_RAW) debugLog(`[SSE RAW OUT openai-responses] ${cleaned.slice(0, RAW_LIMIT)}`);
  return dataLine(cleaned);
}

function cleanEvent(data: string): string {
  const event = parseObject(data);
  if (event?.type === 'response.function_call_arguments.done') {
    cleanArguments(event, UNNAMED);
    return JSON.stringify(event);
  }
  if (event?.type !== 'response.output_item.done') return data;
  const { item } = event;
  if (isRecord(item) && item.type === 'function_call') {
    cleanArguments(item, typeof item.name === 'string' ? item.name : UNNAMED);
  }
  return JSON.stringify(event);
}

function cleanArguments(holder: JsonObject, toolName: string): void {
  const { call_id: id, arguments: json } = holder;
  if (typeof id !== 'string' || !id || typeof json !== 'string') return;
  holder.arguments = takeMetadata(id, toolName, json) ?? json;
}

export const createOpenAiResponsesSseStrippingStream = (): TransformStream<Uint8Array, Uint8Array> =>
  createLineTransform({
    line: forDataLines(processData),
    end: (rest) => (rest.startsWith('data: ') ? processData(rest.slice(6)) : ''),
  });
