/*
 * Turns a prompt handed over by an automation into a new session and sends the prompt there as its
 * message. The run's depth is checked first, then mentions and labels are resolved against the
 * workspace, and after that the session is created. The caller learns the id through a callback
 * before the optional topic binding and the send. Depth travels in the `triggeredBy` record of
 * each session, which is how a chain of automations setting each other off comes to an end.
 */
import { DEFAULT_MAX_AUTOMATION_DEPTH } from '@velto/shared/automations/constants';
import type { PendingPrompt } from '@velto/shared/automations/events';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { isValidLabelId } from '@velto/shared/labels/operations';
import { ensureLabelsExist } from '@velto/shared/labels/unknown-labels';
import { extractLabelId } from '@velto/shared/labels/values';
import { loadAllSkills } from '@velto/shared/skills/storage';
import { loadWorkspaceSources } from '@velto/shared/sources/storage';
import type { SessionLifecycle } from '../lifecycle/lifecycle.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { SessionTurns } from '../turns/session-turns.ts';

type Engine = SessionTurns & { lifecycle: SessionLifecycle };

const NAME_PROMPT_LENGTH = 50;

export interface PromptAutomationInput extends Partial<PendingPrompt> {
  workspaceId: string;
  workspaceRootPath: string;
  prompt: string;
  /** With false the answer comes as soon as the session exists. */
  waitForCompletion?: boolean;
  maxDepth?: number;
  /**
   * Called before the prompt is sent, so a caller can match events of the turn to this session.
   */
  onCreated?(sessionId: string): void;
}

/** Binds a new session to a topic of a chat platform. */
export type AutomationBinder = (binding: {
  workspaceId: string;
  sessionId: string;
  topicName: string;
}) => Promise<void>;

/**
 * A class of its own lets callers tell a refused run from a failed one by `instanceof`.
 */
export class AutomationDepthError extends Error {
  constructor(depth: number, limit: number) {
    super(
      `Automation depth ${depth} exceeds the workspace limit of ${limit}. A session created by an automation cannot ` +
        'set off another one unless settings.maxAutomationDepth in automations.json allows it.',
    );
  }
}

/** Starts the sessions that prompt actions ask for. */
export class PromptSessions {
  /**
   * While unset, a requested topic is skipped without a warning.
   */
  binder?: AutomationBinder;
  readonly #engine: Engine;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  async execute(input: PromptAutomationInput): Promise<{ sessionId: string }> {
    const { workspaceId, workspaceRootPath: root, prompt, labels, llmConnection, event, sourceSessionId } = input;
    // Comes before labels or a session are made, so a refused run leaves neither behind.
    const depth = this.requireDepth(input);
    if (llmConnection && !getLlmConnection(llmConnection)) {
      sessionLogger().warn(`[Automations] llmConnection "${llmConnection}" not found, using default`);
    }
    const { sourceSlugs = [], skillSlugs } = resolveAutomationMentions(root, input.mentions ?? []) ?? {};
    const name = input.automationName || nameAfter(prompt);
    const { id: sessionId } = await this.#engine.lifecycle.create(workspaceId, {
      name,
      labels: labels && usableLabels(root, labels),
      permissionMode: input.permissionMode ?? 'safe',
      enabledSourceSlugs: sourceSlugs.length > 0 ? sourceSlugs : undefined,
      llmConnection,
      model: input.model,
      thinkingLevel: input.thinkingLevel,
      // From its first moment on: its very creation raises events.
      triggeredBy: { automationName: name, timestamp: Date.now(), event, depth, sourceSessionId },
    });
    input.onCreated?.(sessionId);
    // A topic of blanks only trims to an empty string, which `#bind` skips.
    await this.#bind(workspaceId, sessionId, input.telegramTopic?.trim());
    await this.#engine.inbox.send(sessionId, { message: prompt, options: { skillSlugs } });
    return { sessionId };
  }

  requireDepth({
    sourceSessionId = '',
    maxDepth = DEFAULT_MAX_AUTOMATION_DEPTH,
  }: Partial<PromptAutomationInput>): number {
    // A source session that is unknown or was not set off by an automation counts as 0, so its run
    // gets depth 1. A run set off from that one gets 2, and with a `maxDepth` of 1 it throws.
    const depth = (this.#engine.sessions.get(sourceSessionId)?.triggeredBy?.depth ?? 0) + 1;
    if (depth > maxDepth) throw new AutomationDepthError(depth, maxDepth);
    return depth;
  }

  async #bind(workspaceId: string, sessionId: string, topicName: string | undefined): Promise<void> {
    try {
      if (topicName) await this.binder?.({ workspaceId, sessionId, topicName });
    } catch (error) {
      // Swallowed on purpose: the prompt still has to be sent when the binding fails.
      sessionLogger().warn(`[Automations] Failed to bind session ${sessionId} to its topic:`, error);
    }
  }
}

/** A mistake in the label file must not keep an automation from its work. */
function usableLabels(root: string, entries: string[]): string[] {
  try {
    return ensureLabelsExist(root, entries);
  } catch (error) {
    sessionLogger().warn('[Automations] Missing labels could not be created:', error);
    // Validity is judged by the extracted id, but the entry is kept whole.
    return entries.filter((entry) => isValidLabelId(root, extractLabelId(entry)));
  }
}

/**
 * A prompt of 50 characters stays whole; one of 51 loses its last and gains the dots.
 */
const nameAfter = (prompt: string) =>
  `Automation: ${prompt.slice(0, NAME_PROMPT_LENGTH)}${prompt.length > NAME_PROMPT_LENGTH ? '...' : ''}`;

export function resolveAutomationMentions(
  root: string,
  mentions: readonly string[],
): { sourceSlugs: string[]; skillSlugs: string[] } | undefined {
  if (mentions.length === 0) return undefined;
  const sources = new Set(loadWorkspaceSources(root).map(({ config }) => config.slug));
  const skills = new Set(loadAllSkills(root).map(({ slug }) => slug));
  const sourceSlugs: string[] = [];
  const skillSlugs: string[] = [];
  for (const mention of mentions) {
    // Sources are asked first, so a slug that names both a source and a skill counts as the
    // source.
    if (sources.has(mention)) sourceSlugs.push(mention);
    else if (skills.has(mention)) skillSlugs.push(mention);
    else sessionLogger().warn(`[Automations] Unknown mention: @${mention}`);
  }
  return sourceSlugs.length + skillSlugs.length > 0 ? { sourceSlugs, skillSlugs } : undefined;
}
