import type { ExtensionAPI } from '@earendil-works/pi-coding-agent';
import type {
  PreToolUseRequest,
  ProxyToolDef,
  ProxyToolResult,
  ToolDecision,
  ToolExecuteRequest,
  ToolInput,
} from '@velto/shared/agent/pi/protocol';
import { isHandoffTool } from '@velto/shared/sessions/handoff-tools';
import { CallIds } from './call-ids.ts';
import { send } from './channel.ts';
import type { Run } from './run.ts';
import { refuseBooleansAsText } from './text-arguments.ts';
import { ToolAliases } from './tool-aliases.ts';

type Question = Omit<PreToolUseRequest, 'requestId'> | Omit<ToolExecuteRequest, 'requestId'>;

const STOPPED = 'The turn was stopped.';

/** A second question would take the first one's place on the screen, and its answer be read as one to the first. */
const ASKED_FIRST =
  'This did not run: the user is asked one thing at a time. Call it again after their answer, if it is still needed.';

/** The only extension that the library loads: the host decides about every call, and runs its own tools. */
export class HostExtension {
  readonly aliases = new ToolAliases();
  readonly #callIds = new CallIds();
  readonly #currentRun: () => Run | undefined;
  readonly #waiting = new Map<string, (answer: unknown) => void>();
  /** The run whose agent asks the user something. */
  #asking?: Run;
  #api!: ExtensionAPI;
  #counter = 0;

  constructor(currentRun: () => Run | undefined) {
    this.#currentRun = currentRun;
  }

  install(api: ExtensionAPI): void {
    this.#api = api;
    api.on('before_agent_start', () => ({ systemPrompt: this.#currentRun()?.prompt.systemPrompt }));
    api.on('message_end', ({ message }, context) => this.#callIds.makeUnique(message, context));
    api.on('tool_call', ({ toolName, toolCallId, input }) =>
      this.#decide(this.aliases.hostNameOf(toolName), toolCallId, input as ToolInput),
    );
  }

  /** These and no others: a call to a source that the user has switched off would switch it on again. */
  offer(tools: ProxyToolDef[]): void {
    for (const tool of tools) this.#register(tool);
    const offered = new Set(tools.map(({ name }) => this.aliases.aliasOf(name)));
    const isOwn = (name: string) => !name.startsWith('mcp__');
    this.#api.setActiveTools(this.#api.getActiveTools().filter((name) => isOwn(name) || offered.has(name)));
  }

  #register({ name, description, inputSchema }: ProxyToolDef): void {
    this.#api.registerTool({
      name: this.aliases.aliasOf(name),
      label: name,
      description,
      parameters: inputSchema as never,
      prepareArguments: (args) => {
        refuseBooleansAsText(args, inputSchema);
        return args as never;
      },
      execute: (_id, args) => this.#execute(name, args as ToolInput),
    });
  }

  answer(requestId: string, answer: ToolDecision | ProxyToolResult): void {
    this.#waiting.get(requestId)?.(answer);
  }

  async #decide(toolName: string, toolCallId: string, input: ToolInput) {
    const id = this.#currentRun()?.prompt.id;
    const decision = await this.#ask<ToolDecision>({ type: 'pre_tool_use_request', id, toolName, toolCallId, input });
    if (decision?.action === 'allow') return undefined;
    if (decision?.action !== 'modify') return { block: true, reason: decision?.reason ?? STOPPED };
    // The library runs the very record that it showed.
    for (const key of Object.keys(input)) delete input[key];
    Object.assign(input, decision.input);
    return undefined;
  }

  async #execute(toolName: string, args: ToolInput) {
    const run = this.#currentRun();
    const terminate = isHandoffTool(toolName);
    // Calls of one message run side by side.
    if (terminate && run && this.#asking === run) throw new Error(ASKED_FIRST);
    if (terminate) this.#asking = run;
    const result = await this.#ask<ProxyToolResult>({ type: 'tool_execute_request', toolName, args });
    if (terminate && result?.isError) this.#asking = undefined;
    if (!result || result.isError) throw new Error(result?.content ?? STOPPED);
    if (terminate) run?.stopAfterTools();
    const images = result.image ? [{ type: 'image' as const, ...result.image }] : [];
    return { content: [{ type: 'text' as const, text: result.content }, ...images], details: undefined, terminate };
  }

  /** Nothing when the run is stopped before the host answers. */
  async #ask<Answer>(question: Question): Promise<Answer | undefined> {
    const signal = this.#currentRun()?.signal;
    if (!signal || signal.aborted) return undefined;
    const requestId = `request-${++this.#counter}`;
    const { promise, resolve } = Promise.withResolvers<unknown>();
    const giveUp = () => resolve(undefined);
    this.#waiting.set(requestId, resolve);
    signal.addEventListener('abort', giveUp);
    send({ ...question, requestId });
    const answer = await promise;
    this.#waiting.delete(requestId);
    signal.removeEventListener('abort', giveUp);
    return answer as Answer | undefined;
  }
}
