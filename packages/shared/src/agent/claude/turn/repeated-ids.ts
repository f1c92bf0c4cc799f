import { say, tell } from '../../../i18n/say.ts';
import type { AgentEvent } from '../../backend/events.ts';

/**
 * Some servers count the calls of each answer anew. The agent's program runs such a call, but keeps it and its result
 * from the model, and lets nobody change the id.
 */
export class RepeatedIds {
  readonly #known = new Set<string>();
  #isTold = false;

  /** Hears of each call once. A sub-agent has a conversation of its own. */
  note(id: string, parent: string | null): AgentEvent[] {
    const key = `${parent ?? ''} ${id}`;
    const isNews = this.#known.has(key) && !this.#isTold;
    this.#known.add(key);
    if (!isNews) return [];
    this.#isTold = true;
    return [{ type: 'info', ...tell({ message: say('engine.notice.repeatedCallIds') }), level: 'warning' }];
  }
}
