/*
 * Turns events into prompts that are ready to start sessions. For each due action it fills in the
 * variables, decides how far the text may be trusted and which permission mode applies, and builds
 * a pending prompt. Only then does a budget per minute and automation drop what is over the limit,
 * and the remainder goes to onPromptsReady in one call. The limit is read from the configuration
 * at each use.
 */
import { say, tell } from '../../i18n/say.ts';
import { withinReach } from '../../permissions/reach.ts';
import { defuseSkillMentions, withoutForeignCommand } from '../../mentions/index.ts';
import { createLogger } from '../../utils/debug.ts';
import { type AutomationEvent, DEFAULT_MAX_SESSIONS_PER_MINUTE } from '../constants.ts';
import type { AutomationEventPayload, AutomationsConfigProvider, PendingPrompt } from '../events.ts';
import { createPromptHistoryEntry } from '../history/entries.ts';
import { recordHistory } from '../history/store.ts';
import { findDueActions, parsePromptReferences } from '../matching/matchers.ts';
import { wordsTakenIn } from '../matching/taken-words.ts';
import { buildEnvFromPayload, expandEnvVars } from '../matching/variables.ts';
import { MinuteBudget } from '../system/minute-budget.ts';
import { originOf } from './handlers.ts';
import type { ActionHandler, ActionOptions } from './types.ts';

const log = createLogger('prompt-handler');

export class PromptHandler implements ActionHandler {
  readonly #options: ActionOptions;
  readonly #provider: AutomationsConfigProvider;
  /**
   * This field is initialized before the constructor sets the provider, so the limit may be read
   * only inside the callback and not while the budget is created.
   */
  readonly #budget = new MinuteBudget((key, refused) =>
    log.warn(`[PromptHandler] ${key}: refused ${refused} prompt(s) over ${this.#limit()}/min in the last window`),
  );

  constructor(options: ActionOptions, provider: AutomationsConfigProvider) {
    this.#options = options;
    this.#provider = provider;
  }

  handleEvent(event: AutomationEvent, payload: AutomationEventPayload): void {
    const due = findDueActions(this.#provider, 'prompt', event, payload);
    // With nothing due, neither the variables are built nor the budget touched.
    if (due.length === 0) return;
    const variables = buildEnvFromPayload(event, payload);
    const expand = (text: string) => expandEnvVars(text, variables);
    const ownWords = (text: string) => expandEnvVars(text, variables, (value) => value.replaceAll('@', '_'));
    const prompts = due.map(({ matcher, action }): PendingPrompt => {
      const taken = wordsTakenIn([action.prompt], matcher, payload, variables);
      // What a sender, an agent or a tool supplied must not switch on a source, and with it the user's login there.
      const isForeign = taken !== undefined || (payload.data !== undefined && event !== 'UserPromptSubmit');
      // An external event without a configured mode runs as "safe". For other events without one,
      // the mode stays undefined here.
      const ofSender = event === 'ExternalEvent' ? (matcher.permissionMode ?? 'safe') : undefined;
      const wanted = matcher.permissionMode ?? ofSender;
      // Can differ from the wanted mode when words were taken in from elsewhere; heldBackBy then
      // names them, and is undefined when nothing changed.
      const permissionMode = withinReach(wanted, taken?.reach);
      // Foreign values are defused one by one while they are filled in, so mentions in the
      // action's own text stay. The unexpanded prompt is passed along because the expanded one no
      // longer shows which words the action wrote.
      const prompt = isForeign
        ? withoutForeignCommand(action.prompt, expandEnvVars(action.prompt, variables, defuseSkillMentions))
        : expand(action.prompt);
      return {
        ...originOf(event, matcher),
        prompt,
        mentions: parsePromptReferences(isForeign ? ownWords(action.prompt) : prompt).mentions,
        labels: matcher.labels?.map(expand),
        // What a sender has labelled is told on by other automations, which must not take it for the user's.
        reachOfLabels: ofSender ?? wordsTakenIn(matcher.labels ?? [], matcher, payload, variables)?.reach,
        permissionMode,
        heldBackBy: permissionMode === wanted ? undefined : taken,
        llmConnection: action.llmConnection,
        model: action.model,
        thinkingLevel: action.thinkingLevel,
        telegramTopic: expand(matcher.telegramTopic ?? '').trim() || undefined,
        sourceSessionId: payload.sessionId,
      };
    });
    // Each prompt takes its share in the order of the due actions. With a limit of 2 and three
    // prompts under one key in a fresh window, the first two pass and the third is dropped.
    const allowed = prompts.filter((prompt) => this.#withinBurstBudget(prompt));
    if (allowed.length > 0) this.#options.onPromptsReady?.(allowed);
  }

  /**
   * Only an absent setting gets the default; a configured 0 is kept, since it has a meaning of its
   * own below.
   */
  #limit(): number {
    return this.#provider.getConfig().settings?.maxSessionsPerMinute ?? DEFAULT_MAX_SESSIONS_PER_MINUTE;
  }

  /** A prompt on an event of every tool call would otherwise start a session for each of them. */
  #withinBurstBudget(pending: PendingPrompt): boolean {
    const limit = this.#limit();
    // Zero or less means no limit, and the budget isn't even counted.
    if (limit <= 0) return true;
    // Matchers without an ID share one budget per event, so one of them can use up the share of
    // another.
    const key = pending.matcherId ?? `${pending.event}:unnamed`;
    const answer = this.#budget.take(key, limit);
    // Only the first refusal of a window is logged and put in the history. Recording each one
    // would flood both with the very burst that is being held back.
    if (answer === 'first-refusal') {
      log.warn(`[PromptHandler] ${key} hit ${limit} sessions/min — refusing the rest of this window`);
      this.#recordRefusal(pending, limit);
    }
    return answer === 'granted';
  }

  #recordRefusal({ matcherId, prompt }: PendingPrompt, limit: number): void {
    // The history entry belongs to a matcher by its ID, so without one there is nothing to file it
    // under.
    if (!matcherId) return;
    const error = say('engine.automation.tooMany', { limit });
    const entry = createPromptHistoryEntry({ matcherId, ok: false, prompt, ...tell({ error }) });
    // Not awaited, so that a slow write doesn't hold up the prompts that are still allowed.
    void recordHistory(this.#options.workspaceRootPath, entry);
  }
}
