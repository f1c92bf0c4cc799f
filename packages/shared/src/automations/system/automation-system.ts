import { isAction } from '../action-schema.ts';
import { AirGroupHandler, EventLogHandler, FlowHandler } from '../actions/handlers.ts';
import { PromptHandler } from '../actions/prompt-handler.ts';
import type { ActionHandler, ActionOptions } from '../actions/types.ts';
import { WebhookHandler } from '../actions/webhook-handler.ts';
import { AGENT_EVENTS, type AutomationEvent, DEFAULT_MAX_AUTOMATION_DEPTH } from '../constants.ts';
import {
  type AgentHookInput,
  type AutomationEventPayload,
  type AutomationsConfigProvider,
  isAgentEvent,
  ORIGIN,
} from '../events.ts';
import { createDenyHistoryEntry } from '../history/entries.ts';
import { recordAbandonedRuns } from '../history/open-runs.ts';
import { compactAutomationHistory, recordHistory } from '../history/store.ts';
import { matchSdk } from '../matching/matchers.ts';
import { deriveAutomationName } from '../name.ts';
import { getPermissionMode } from '../../permissions/mode-manager.ts';
import type { AutomationMatcher, AutomationsConfig } from '../schema.ts';
import { WorkspaceEventBus } from './event-bus.ts';
import { type ConfigReloadResult, LoadedConfig } from './loaded-config.ts';
import { SchedulerService, type TickInfo } from './scheduler.ts';
import { diffSessionMetadata, type SessionMetadataSnapshot } from './session-changes.ts';

/** No window waits for the automations: what no event has asked for by then is read after this time. */
const SETTLE_DELAY_MS = 1500;

export interface AutomationSystemOptions extends ActionOptions {
  enableScheduler?: boolean;
  /** As it is now. What was last told of a session is older, and nothing yet of a new one. */
  findSession?: (sessionId: string) => SessionMetadataSnapshot | undefined;
}

export interface AgentEventContext {
  sessionId?: string;
  sessionName?: string;
  /** The user wrote what the event tells. */
  isFromUser?: boolean;
}

export interface ToolDenyDecision {
  reason: string;
  matcherId?: string;
  automationName: string;
}

type SdkHooks = Record<string, { hooks: ((input: AgentHookInput) => Promise<{ continue: true }>)[] }[]>;

/** The automations of one workspace. They never hold an agent up; only a denial can stop one of its tools. */
export class AutomationSystem implements AutomationsConfigProvider {
  readonly workspaceId: string;
  readonly #root: string;
  readonly #config: LoadedConfig;
  readonly #bus: WorkspaceEventBus;
  readonly #handlers: ActionHandler[];
  readonly #scheduler = new SchedulerService((tick) => this.#tick(tick));
  readonly #findSession: AutomationSystemOptions['findSession'];
  readonly #baselines = new Map<string, SessionMetadataSnapshot>();
  readonly #settling: NodeJS.Timeout;
  readonly #startedAt = Date.now();
  #isDisposed = false;

  constructor(options: AutomationSystemOptions) {
    this.workspaceId = options.workspaceId;
    this.#root = options.workspaceRootPath;
    this.#findSession = options.findSession;
    this.#bus = new WorkspaceEventBus(this.workspaceId);
    this.#config = new LoadedConfig(this.#root);
    this.#handlers = [
      new PromptHandler(options, this),
      new FlowHandler(options, this),
      new AirGroupHandler(options, this),
      new WebhookHandler(options, this),
      new EventLogHandler(options),
    ];
    for (const handler of this.#handlers) this.#bus.onAny((event, payload) => handler.handleEvent(event, payload));
    this.#settling = setTimeout(() => this.#settle(), SETTLE_DELAY_MS).unref();
    if (options.enableScheduler) this.#scheduler.start();
  }

  #settle(): void {
    this.#config.getConfig();
    void recordAbandonedRuns(this.#root, this.#startedAt);
    void compactAutomationHistory(this.#root);
  }

  getConfig = (): AutomationsConfig => this.#config.getConfig();
  getMatchersForEvent = (event: string): AutomationMatcher[] => this.#config.getMatchersForEvent(event);
  reloadConfig = (): ConfigReloadResult => this.#config.reload();
  getMaxAutomationDepth = (): number => this.getConfig().settings?.maxAutomationDepth ?? DEFAULT_MAX_AUTOMATION_DEPTH;
  isDisposed = (): boolean => this.#isDisposed;

  /** Settles when all handlers have finished, which a webhook can make take more than a minute. */
  emit(event: AutomationEvent, fields: Partial<AutomationEventPayload> = {}): Promise<void> {
    // Agents raise theirs with every tool call, which must not wait for a disk.
    if (!isAgentEvent(event)) this.#config.catchUp();
    return this.#bus.emit(event, { timestamp: Date.now(), ...fields, workspaceId: this.workspaceId });
  }

  emitLabelConfigChange = (): Promise<void> => this.emit('LabelConfigChange');

  #tick({ timestamp, localTime }: TickInfo): void {
    void this.emit('SchedulerTick', { timestamp: Date.parse(timestamp), localTime, utcTime: timestamp });
  }

  // Sessions.

  setInitialSessionMetadata(sessionId: string, snapshot: SessionMetadataSnapshot): void {
    this.#baselines.set(sessionId, { ...snapshot, labels: snapshot.labels && [...snapshot.labels] });
  }

  removeSessionMetadata(sessionId: string): void {
    this.#baselines.delete(sessionId);
  }

  /** Raises an event for each difference from the last state, and answers their names. */
  async updateSessionMetadata(sessionId: string, snapshot: SessionMetadataSnapshot): Promise<AutomationEvent[]> {
    const before = this.#baselines.get(sessionId);
    const changes = diffSessionMetadata(before, snapshot);
    // A label that was taken off is told, too.
    const words = { ...before?.agentWords, ...snapshot.agentWords };
    // First, or each save during a slow webhook would find the same differences again.
    this.setInitialSessionMetadata(sessionId, snapshot);
    const origin = { sessionId, sessionName: snapshot.sessionName, timestamp: Date.now(), [ORIGIN]: { words } };
    for (const { event, fields } of changes) await this.emit(event, { ...origin, ...fields });
    return changes.map(({ event }) => event);
  }

  // Agents.

  publishAgentEvent(event: AutomationEvent, data: AgentHookInput, context: AgentEventContext): void {
    const { sessionId = '', isFromUser = false } = context;
    const session: SessionMetadataSnapshot = this.#findSession?.(sessionId) ?? context;
    const { sessionName, agentWords: words, folder } = session;
    void this.emit(event, {
      sessionId: sessionId || undefined,
      sessionName: sessionName || undefined,
      data,
      [ORIGIN]: { words, folder, data: isFromUser ? undefined : getPermissionMode(sessionId) },
    });
  }

  /** Answers how many automations the event fits. */
  async executeAgentEvent(
    event: string,
    input: AgentHookInput,
    _signal: AbortSignal | undefined,
    context: AgentEventContext,
  ): Promise<number> {
    const matchers = this.getMatchersForEvent(event);
    if (matchers.length === 0 || !isAgentEvent(event)) return 0;
    this.publishAgentEvent(event, input, context);
    return matchSdk(matchers, event, input).length;
  }

  /** Only for events that have automations, so that a tool call pays nothing for the others. */
  buildSdkHooks(context: AgentEventContext): SdkHooks {
    const hooks: SdkHooks = {};
    for (const event of AGENT_EVENTS) {
      const publish = async (input: AgentHookInput) => {
        this.publishAgentEvent(event, input, context);
        return { continue: true } as const;
      };
      if (this.getMatchersForEvent(event).length > 0) hooks[event] = [{ hooks: [publish] }];
    }
    return hooks;
  }

  evaluateToolDeny(event: string, input: AgentHookInput): ToolDenyDecision | undefined {
    const denialOf = ({ actions }: AutomationMatcher) => actions.find((action) => isAction(action, 'deny'));
    const denying = this.getMatchersForEvent(event).filter(denialOf);
    for (const matcher of matchSdk(denying, event, input)) {
      const denial = denialOf(matcher)!;
      const automationName = deriveAutomationName(event, matcher);
      const reason = denial.reason?.trim() || `Blocked by the "${automationName}" automation.`;
      const matcherId = matcher.id;
      const toolName = typeof input.tool_name === 'string' ? input.tool_name : event;
      if (matcherId) void recordHistory(this.#root, createDenyHistoryEntry({ matcherId, toolName, reason }));
      return { reason, matcherId, automationName };
    }
    return undefined;
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    clearTimeout(this.#settling);
    this.#scheduler.stop();
    this.#bus.dispose();
    for (const handler of this.#handlers) handler.dispose?.();
    this.#baselines.clear();
  }
}
