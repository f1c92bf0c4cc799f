import type { PiConversation } from '../process/conversation.ts';
import type { ServerListener, ServerProcess } from '../process/server-process.ts';
import type { PiEvent, PreToolUseRequest, ToolExecuteRequest } from '../protocol.ts';
import type { HostTools } from '../tools/host-tools.ts';
import { decideToolCall, type GateHost } from '../tools/tool-gate.ts';
import type { PiEventAdapter } from './event-adapter.ts';
import type { Turn } from './turn.ts';

interface ServerMessagesHost {
  adapter: PiEventAdapter;
  tools: HostTools;
  /** Nothing once that turn is over: what the server still says of it is dropped. */
  runningTurn(id: string | undefined): Turn | undefined;
  gateHost(turn: Turn, server: ServerProcess): GateHost;
  onSteeringRead(): void;
  onSessionId: PiConversation['noteSessionId'];
  onFileChanged(path: string): void;
  onCompacted(): void;
  /** Raises an event for automations. */
  fire(event: string, input: Record<string, unknown>): void;
  debug(message: string): void;
}

/** Acts on what the server says unasked: a turn's events, calls to decide about, and tools to run here. */
export class ServerMessages {
  readonly #host: ServerMessagesHost;

  constructor(host: ServerMessagesHost) {
    this.#host = host;
  }

  handle(...[message, server]: Parameters<ServerListener['onMessage']>): void {
    switch (message.type) {
      case 'ready':
      case 'session_id_update':
        return this.#host.onSessionId(message.sessionId);
      case 'event':
        return this.#handleEvent(message.event, this.#host.runningTurn(message.id));
      case 'pre_tool_use_request':
        return void this.#decide(message, server);
      case 'tool_execute_request':
        return void this.#execute(message, server);
      default:
        this.#host.debug(`Unknown subprocess message type: ${(message as { type: string }).type}`);
    }
  }

  #handleEvent(serverEvent: PiEvent, turn: Turn | undefined): void {
    if (!turn) return;
    if (serverEvent.type === 'steering_read') return this.#host.onSteeringRead();
    for (const event of this.#host.adapter.adaptEvent(serverEvent)) {
      if (event.type === 'info' && event.statusType === 'compaction_complete') this.#host.onCompacted();
      if (event.type === 'status' && event.statusType === 'compacting')
        this.#host.fire('PreCompact', { source: 'auto', trigger: 'auto' });
      if (event.type === 'tool_result') {
        const path = !event.isError && /^(?:Write|Edit)$/.test(event.toolName ?? '') && event.input?.file_path;
        if (typeof path === 'string') this.#host.onFileChanged(path);
        const call = { tool_name: event.toolName ?? 'unknown', tool_input: event.input };
        if (event.isError) this.#host.fire('PostToolUseFailure', { ...call, error: event.result });
        else this.#host.fire('PostToolUse', { ...call, tool_response: event.result });
      }
      turn.emit(event);
      if (event.type === 'complete') {
        turn.end();
        this.#host.fire('Stop', {});
      }
    }
  }

  async #decide(request: PreToolUseRequest, server: ServerProcess): Promise<void> {
    const turn = this.#host.runningTurn(request.id);
    const { toolName, toolCallId, input: args } = request;
    // The library gathers replacements from several forms after it told of the call; the user must see them all.
    if (toolName === 'edit' && toolCallId)
      this.#handleEvent({ type: 'tool_execution_start', toolCallId, toolName, args }, turn);
    const decision = turn && (await decideToolCall(request, this.#host.gateHost(turn, server)));
    const head = { type: 'pre_tool_use_response', requestId: request.requestId } as const;
    if (!decision || turn.isOver) return server.send({ ...head, action: 'block', reason: 'The turn was stopped.' });
    if (decision.action === 'block' && toolCallId) {
      this.#host.adapter.setBlockReason(toolCallId, decision.reason);
      this.#host.adapter.noteSetback(toolCallId, decision.setback ?? 'refused');
    }
    server.send({ ...head, ...decision });
  }

  async #execute({ requestId, toolName, args }: ToolExecuteRequest, server: ServerProcess): Promise<void> {
    server.send({ type: 'tool_execute_response', requestId, result: await this.#host.tools.execute(toolName, args) });
  }
}
