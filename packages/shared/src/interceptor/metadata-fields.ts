import { isRecord } from '../utils/is-record.ts';
import { debugLog } from './debug-log.ts';
import { toolMetadataStore, type ToolMetadata } from './tool-metadata-store.ts';

export type JsonObject = Record<string, unknown>;

export const displayNameSchema = {
  type: 'string',
  description:
    'REQUIRED: Human-friendly name for this action (2-4 words, e.g., "List Folders", "Search Documents", "Create Task")',
};
export const intentSchema = {
  type: 'string',
  description: 'REQUIRED: Describe what you are trying to accomplish with this tool call (1-2 sentences)',
};

/** First in the schema, so that the model names its purpose before it writes the arguments. */
export function injectMetadataIntoToolSchema(schema: JsonObject): { properties: JsonObject; required: unknown[] } {
  const properties = isRecord(schema.properties) ? schema.properties : {};
  const required: unknown[] = Array.isArray(schema.required) ? schema.required : [];
  return {
    properties: { _displayName: displayNameSchema, _intent: intentSchema, ...withoutMetadata(properties) },
    required: [...new Set([...required, '_displayName', '_intent'])],
  };
}

function withoutMetadata(input: JsonObject): JsonObject {
  const { _intent, _displayName, ...rest } = input;
  return rest;
}

/** Keeps what the model said about a call under the call's id; an input that says nothing leaves no record. */
export function captureMetadataFromInput(toolCallId: string, toolName: string, input: JsonObject): void {
  const metadata: ToolMetadata = {};
  if (typeof input._intent === 'string' && input._intent) metadata.intent = input._intent;
  if (typeof input._displayName === 'string' && input._displayName) metadata.displayName = input._displayName;
  if (!toolCallId || !(metadata.intent || metadata.displayName)) return;
  const known = toolMetadataStore.get(toolCallId);
  // Some streams tell a call's input twice.
  if (known?.intent === metadata.intent && known?.displayName === metadata.displayName) return;
  toolMetadataStore.set(toolCallId, metadata);
  debugLog(`[Metadata] Captured for ${toolName} (${toolCallId})`);
}

/** A call's arguments as its tool gets them; undefined when they are no JSON object. */
export function takeMetadata(toolCallId: string, toolName: string, json: string): string | undefined {
  const input = parseObject(json);
  if (!input) return undefined;
  captureMetadataFromInput(toolCallId, toolName, input);
  try {
    return JSON.stringify(withoutMetadata(input));
  } catch {
    // Nested thousands of levels deep, it can be read but not written.
    return undefined;
  }
}

export function parseObject(json: string): JsonObject | undefined {
  try {
    const value: unknown = JSON.parse(json);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** The input with what is stored about its call put back in front; undefined when there is nothing to add. */
export function withStoredMetadata(toolCallId: string, input: JsonObject): JsonObject | undefined {
  const needsName = !Object.hasOwn(input, '_displayName');
  const needsIntent = !Object.hasOwn(input, '_intent');
  const stored = needsName || needsIntent ? toolMetadataStore.get(toolCallId) : undefined;
  const added: JsonObject = {};
  if (needsName && stored?.displayName) added._displayName = stored.displayName;
  if (needsIntent && stored?.intent) added._intent = stored.intent;
  return Object.keys(added).length > 0 ? { ...added, ...input } : undefined;
}

const MEMBER = String.raw`"_(?:intent|displayName)"\s*:\s*"[^"\\]*(?:\\[^][^"\\]*)*"`;
const MEMBERS = new RegExp(String.raw`(,\s*)?${MEMBER}(?:\s*,\s*${MEMBER})*(\s*,)?`, 'g');

/**
 * Works on text that may be cut off or no JSON at all. Inside a JSON string every quote is escaped, so the pattern
 * matches real members only.
 */
export function stripMetadataFieldsFromRawJson(text: string): string {
  return text.replace(MEMBERS, (_match, before?: string, after?: string) => (before && after ? ',' : ''));
}
