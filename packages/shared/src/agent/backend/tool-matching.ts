/*
 * Turns the tool blocks of model messages into events: calls become "tool_start", results become
 * "tool_result" and any background events found in them. The two directions meet in a `ToolIndex`
 * that the caller owns: `extractToolStarts` records each call's name and input there, and
 * `extractToolResults` looks them up, since a result block carries only the call's id. Calls
 * therefore have to be handled before their results, with the same index. A result whose call is
 * unknown still gives its event, but without name, input or background detection.
 */
import { compact } from '../../utils/compact.ts';
import { isParentTaskTool } from '@velto/core/tool-names';
import { toolMetadataStore, type ToolMetadata } from '../../interceptor-common.ts';
import { createLogger } from '../../utils/debug.ts';
import { detectBackgroundEvents } from './background-detection.ts';
import type { AgentEvent, ToolResultEvent, ToolStartEvent } from './events.ts';
import { looksLikeToolError, toolResultText, withoutInternalFields } from './tool-content.ts';

const log = createLogger('tool-matching');

export interface ToolUseBlock {
  type: 'tool_use';
  id: string;
  name: string;
  input: Record<string, unknown>;
}

interface ToolResultBlock {
  type: 'tool_result';
  tool_use_id: string;
  content?: unknown;
  /**
   * Where it is absent, the content is judged instead. An explicit false stands, even if the text
   * reads like an error.
   */
  is_error?: boolean;
}

interface ToolEntry {
  name: string;
  input: Record<string, unknown>;
}

/** Meant for the model; a user would read it as part of the message. */
const ERROR_FRAME = /^<tool_use_error>([\s\S]*)<\/tool_use_error>$/;

const isEmpty = (input: object) => Object.keys(input).length === 0;
const isToolUse = (block: { type: string }): block is ToolUseBlock => block.type === 'tool_use';
const isToolResult = (block: { type: string }): block is ToolResultBlock => block.type === 'tool_result';

/** The tool calls of one turn. */
export class ToolIndex {
  #entries = new Map<string, ToolEntry>();

  get size() {
    return this.#entries.size;
  }

  /** A call's stream starts with an empty input; the finished message brings the whole one. */
  register(id: string, name: string, input: Record<string, unknown>) {
    const known = this.#entries.get(id);
    // The first input with any fields stays. After `{}`, then `{ command: 'ls' }`, then `{}`
    // again, the entry still holds the command.
    if (!known || (isEmpty(known.input) && !isEmpty(input))) this.#entries.set(id, { name, input });
  }

  has(id: string) {
    return this.#entries.has(id);
  }

  getEntry(id: string) {
    return this.#entries.get(id);
  }

  getName(id: string) {
    return this.#entries.get(id)?.name;
  }

  getInput(id: string) {
    return this.#entries.get(id)?.input;
  }
}

/**
 * An empty string counts as absent, so that `??` moves on to the next source.
 */
const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

function metadataFromInput({ name, input }: ToolUseBlock): ToolMetadata {
  return {
    intent: text(input._intent) ?? (name === 'Bash' ? text(input.description) : undefined),
    displayName: text(input._displayName),
  };
}

export function extractToolMetadata(block: ToolUseBlock, sessionDir?: string): ToolMetadata {
  // An id may have two parts joined by a bar. "a|b" is looked up whole and then as "a"; for a
  // plain "a" both candidates are equal, and the filter keeps one.
  const candidates = [block.id, block.id.split('|')[0] as string].filter(
    (id, index, ids) => id && ids.indexOf(id) === index,
  );
  const fromInput = metadataFromInput(block);
  for (const id of candidates) {
    const stored = toolMetadataStore.get(id, sessionDir);
    if (!stored) continue;
    const description = block.name === 'Bash' ? text(block.input.description) : undefined;
    // A stored record replaces the input's own `_intent` and `_displayName` altogether. Only the
    // description of a Bash call still fills in for a missing intent.
    return { intent: text(stored.intent) ?? description, displayName: text(stored.displayName) };
  }
  // The log tells whether the fields were there, not what they said.
  log.debug(`extractToolMetadata: store miss for ${block.name} ${block.id} (${candidates.join(' -> ')})`, {
    hasIntent: typeof block.input._intent === 'string',
    hasDisplayName: typeof block.input._displayName === 'string',
  });
  return fromInput;
}

/** What the blocks of one model message are matched against. */
interface ToolStartContext {
  toolIndex: ToolIndex;
  /** Calls that already have their "tool_start" in this turn. */
  emittedToolStartIds: Set<string>;
  /**
   * Ids of the calls whose sub-agents are running. It is only read here, so the caller has to keep
   * it current.
   */
  activeParentTools: ReadonlySet<string>;
  turnId?: string;
  sessionDir?: string;
}

export function extractToolStarts(
  blocks: { type: string }[],
  sdkParentToolUseId: string | null | undefined,
  context: ToolStartContext,
): ToolStartEvent[] {
  const { toolIndex, emittedToolStartIds, activeParentTools, turnId, sessionDir } = context;
  // Null says so; where the field is absent nothing is known. The main agent goes on calling beside a sub-agent.
  const isTopLevel = sdkParentToolUseId === null;
  return blocks.filter(isToolUse).flatMap((block) => {
    // Comes before the check for repeats, so the index learns of every call. It keeps the input
    // with its internal fields; the event gets a copy without them.
    toolIndex.register(block.id, block.name, block.input);
    const metadata = extractToolMetadata(block, sessionDir);
    const isKnown = emittedToolStartIds.has(block.id);
    // A repeat is dropped only if it brings neither input nor metadata. Otherwise a second
    // "tool_start" with the same id goes out, which receivers have to take as an update of the
    // first.
    if (isKnown && isEmpty(block.input) && !metadata.intent && !metadata.displayName) return [];
    emittedToolStartIds.add(block.id);
    return compact({
      type: 'tool_start' as const,
      toolName: block.name,
      toolUseId: block.id,
      input: withoutInternalFields(block.input),
      ...metadata,
      turnId,
      parentToolUseId: sdkParentToolUseId ?? (isTopLevel ? undefined : onlyOther(activeParentTools, block.id)),
    });
  });
}

/** A call without a named parent belongs to the sub-agent that runs, when there is exactly one. */
function onlyOther(activeParentTools: ReadonlySet<string>, id: string): string | undefined {
  // Takes the first id of the set, or undefined from an empty one. With only "t1" running, a call
  // "t2" gets "t1" as its parent, while "t1" itself gets none; with two running nothing tells
  // which one called.
  const [only] = activeParentTools;
  return activeParentTools.size === 1 && only !== id ? only : undefined;
}

interface ToolResultContext {
  toolIndex: ToolIndex;
  turnId?: string;
}

/** Each result is directly followed by the background work that it tells of. */
export function extractToolResults(
  blocks: { type: string }[],
  sdkParentToolUseId: string | null | undefined,
  toolUseResult: unknown,
  { toolIndex, turnId }: ToolResultContext,
): AgentEvent[] {
  const results = blocks
    .filter(isToolResult)
    .map(({ tool_use_id, content, is_error }) =>
      resultEvent(tool_use_id, content, is_error, sdkParentToolUseId || undefined),
    );
  // Some messages carry their result beside the blocks. It is then filed under the parent's id,
  // which here names the call itself and so isn't repeated as its parent. Without that id a
  // made-up one is used, such as "fallback-unknown" when there is no turn id either.
  if (results.length === 0 && toolUseResult !== undefined && toolUseResult !== null) {
    results.push(
      resultEvent(sdkParentToolUseId || `fallback-${turnId ?? 'unknown'}`, toolUseResult, undefined, undefined),
    );
  }
  // Runs over the finished events, so the detection sees the text without its error frame and the
  // error flag already settled.
  return results.flatMap((result) => {
    const entry = toolIndex.getEntry(result.toolUseId);
    return entry
      ? [result, ...detectBackgroundEvents(result.toolUseId, entry, result.result, result.isError, turnId)]
      : [result];
  });

  // The error is judged on the raw content, because the frame that marks it is cut from the shown
  // text: "<tool_use_error>No such file</tool_use_error>" becomes "No such file" and still counts
  // as failed. A frame with other text around it stays.
  function resultEvent(toolUseId: string, content: unknown, isError: boolean | undefined, parent: string | undefined) {
    const entry = toolIndex.getEntry(toolUseId);
    return compact<ToolResultEvent>({
      type: 'tool_result',
      toolUseId,
      toolName: entry?.name,
      result: toolResultText(content).replace(ERROR_FRAME, '$1'),
      isError: isError ?? looksLikeToolError(content),
      input: entry?.input,
      turnId,
      parentToolUseId: parent,
    });
  }
}

export { detectBackgroundEvents, isParentTaskTool };
