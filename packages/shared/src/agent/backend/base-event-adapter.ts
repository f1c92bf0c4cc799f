/*
 * Builds the tool events and keeps, per call id, what becomes known before the event that needs
 * it. Such facts are recorded first and later consumed, and consuming removes them, so each is
 * handed out once. Starting a turn empties the records and sets the turn's id, which is put on
 * events built from then on. Subclasses reset their own state in a hook at the end of that step.
 */
import type { Setback } from '@velto/core/refusal';
import { createLogger, type DebugLogger } from '../../utils/debug.ts';
import type { ToolResultEvent, ToolStartEvent } from './events.ts';
import { parseReadCommand, type ReadCommandInfo } from './read-command.ts';

/** The name under which the session's source pool is registered with a backend. */
export const POOL_SERVER_MCP_NAME = 'sources';

/**
 * Looking up and removing go together, so a second call with the same key gives undefined.
 */
const take = <Value>(map: Map<string, Value>, key: string): Value | undefined => {
  const value = map.get(key);
  map.delete(key);
  return value;
};

/** What the event adapters of all backends share: the turn's id and what is remembered per tool call. */
export abstract class BaseEventAdapter {
  protected readonly log: DebugLogger;
  protected turnIndex = 0;
  protected currentTurnId: string | null = null;
  protected sessionDir: string | undefined;
  readonly #commandOutput = new Map<string, string>();
  readonly #readCommands = new Map<string, ReadCommandInfo>();
  readonly #blockReasons = new Map<string, string>();
  readonly #setbacks = new Map<string, Setback>();

  constructor(logScope: string) {
    this.log = createLogger(logScope);
  }

  /** Resets what a subclass keeps per turn. */
  protected abstract onTurnStart(): void;

  setSessionDir(dir: string) {
    this.sessionDir = dir;
  }

  startTurn(turnId?: string) {
    this.turnIndex += 1;
    // Calls that never finished leave entries behind; they must not be matched with a call of the
    // new turn.
    this.#commandOutput.clear();
    this.#readCommands.clear();
    this.#blockReasons.clear();
    this.#setbacks.clear();
    this.currentTurnId = turnId ?? null;
    // Runs last, so the hook already sees the new index and id and the emptied records.
    this.onTurnStart();
  }

  setBlockReason(id: string, reason: string) {
    this.#blockReasons.set(id, reason);
    this.log.warn('Block reason recorded', { id, reason });
  }

  noteSetback(id: string, setback: Setback) {
    this.#setbacks.set(id, setback);
  }

  /** The backends report a refused call like one that failed. */
  protected withSetback(event: ToolResultEvent): ToolResultEvent {
    // Uses the setback up: a second result for the same call would carry none.
    const setback = take(this.#setbacks, event.toolUseId);
    return setback ? { ...event, setback } : event;
  }

  consumeBlockReason(...keys: string[]): string | undefined {
    // The first key with a reason wins, and reasons under the other keys stay. Testing with `has`
    // lets an empty reason count as recorded.
    const key = keys.find((candidate) => this.#blockReasons.has(candidate));
    return key === undefined ? undefined : take(this.#blockReasons, key);
  }

  classifyReadCommand(id: string, command: string): ReadCommandInfo | null {
    const info = parseReadCommand(command);
    // Remembered only if the command is a plain read, so `consumeReadCommand` later tells by
    // undefined that it was not.
    if (info) this.#readCommands.set(id, info);
    return info;
  }

  consumeReadCommand(id: string) {
    return take(this.#readCommands, id);
  }

  accumulateOutput(id: string, delta: string) {
    // Appends to what has come so far, so the pieces must arrive in order.
    this.#commandOutput.set(id, (this.#commandOutput.get(id) ?? '') + delta);
  }

  consumeOutput(id: string) {
    return take(this.#commandOutput, id);
  }

  /** The pool's tools already carry their source's slug. */
  buildMcpToolName(serverName: string, toolName: string): string {
    // `linear__list` from the pool becomes `mcp__linear__list`, without the pool's own name. A
    // pool tool without '__' is named like that of any other server.
    if (serverName === POOL_SERVER_MCP_NAME && toolName.includes('__')) return `mcp__${toolName}`;
    return `mcp__${serverName}__${toolName}`;
  }

  createToolStart(
    id: string,
    toolName: string,
    input: Record<string, unknown>,
    intent?: string,
    displayName?: string,
    parentToolUseId?: string,
  ): ToolStartEvent {
    return {
      type: 'tool_start',
      toolName,
      toolUseId: id,
      input,
      ...(intent ? { intent } : {}),
      ...(displayName ? { displayName } : {}),
      ...this.#place(parentToolUseId),
    };
  }

  createToolResult(
    id: string,
    toolName: string | undefined,
    result: string,
    isError: boolean,
    parentToolUseId?: string,
  ): ToolResultEvent {
    // The setback must have been noted before this call, because the event is completed here.
    return this.withSetback({
      type: 'tool_result',
      toolUseId: id,
      ...(toolName ? { toolName } : {}),
      result,
      isError,
      ...this.#place(parentToolUseId),
    });
  }

  /** Shows a shell command that only reads a file as what it is. */
  createReadToolStart(
    id: string,
    read: ReadCommandInfo,
    intent?: string,
    displayName = 'Read File',
    parentToolUseId?: string,
  ): ToolStartEvent {
    const { filePath, startLine, endLine, originalCommand } = read;
    const input = {
      file_path: filePath,
      ...(startLine === undefined ? {} : { offset: startLine }),
      ...(endLine === undefined ? {} : { limit: endLine - (startLine ?? 1) + 1 }),
      _command: originalCommand,
    };
    return this.createToolStart(id, 'Read', input, intent, displayName, parentToolUseId);
  }

  /**
   * Before the first turn, or in one started without an id, the event has no `turnId` at all.
   */
  #place(parentToolUseId: string | undefined) {
    return {
      ...(this.currentTurnId ? { turnId: this.currentTurnId } : {}),
      ...(parentToolUseId ? { parentToolUseId } : {}),
    };
  }
}
