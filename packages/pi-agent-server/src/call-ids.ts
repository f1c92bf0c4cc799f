import { randomUUID } from 'node:crypto';
import type { ExtensionContext, MessageEndEvent } from '@earendil-works/pi-coding-agent';
import { toolMetadataStore } from '@velto/shared/interceptor-common';

type Message = MessageEndEvent['message'];

const callsOf = (message: Message) =>
  message.role === 'assistant' ? message.content.filter((block) => block.type === 'toolCall') : [];

/**
 * Some servers count the calls of each answer anew. Two calls with one id can't be told apart by their results, and no
 * API takes the conversation any more.
 */
export class CallIds {
  #known: Set<string> | undefined;

  /** Runs before the calls do, so nobody hears of the id that the server gave. */
  makeUnique(message: Message, { sessionManager }: Pick<ExtensionContext, 'sessionManager'>): void {
    const calls = callsOf(message);
    if (calls.length === 0) return;
    this.#known ??= new Set(
      sessionManager.getEntries().flatMap((entry) => (entry.type === 'message' ? idsOf(entry.message) : [])),
    );
    for (const call of calls) {
      if (this.#known.has(call.id)) {
        const said = toolMetadataStore.get(call.id);
        call.id = `call_${randomUUID().replaceAll('-', '')}`;
        if (said) toolMetadataStore.set(call.id, said);
      }
      this.#known.add(call.id);
    }
  }
}

const idsOf = (message: Message): string[] => callsOf(message).map(({ id }) => id);
