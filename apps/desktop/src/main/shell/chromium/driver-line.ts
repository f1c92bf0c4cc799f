import type { DriverLine } from '../types.ts';

interface CdpMessage {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: Record<string, unknown>;
}

/** Keeps the driver's command ids apart from the shell's own. */
const ID_OFFSET = 1e9;

/**
 * A second client on the shell's pipe, in a browser session of its own. A debugging port would be simpler, and would
 * hand the user's signed-in browser to every program on the machine.
 */
export class SharedPipeLine implements DriverLine {
  onmessage?: (message: string) => void;
  onclose?: () => void;
  readonly #root: string;
  readonly #sessions = new Set<unknown>();
  readonly #write: (message: CdpMessage) => void;

  constructor(rootSessionId: string, write: (message: CdpMessage) => void) {
    this.#root = rootSessionId;
    this.#sessions.add(rootSessionId);
    this.#write = write;
  }

  send(text: string): void {
    const message = JSON.parse(text) as CdpMessage;
    this.#write({ ...message, id: message.id! + ID_OFFSET, sessionId: message.sessionId ?? this.#root });
  }

  /** The pipe is the shell's, and stays open. */
  close(): void {}

  /** Whether the message was the driver's. */
  take(message: CdpMessage): boolean {
    const { id, sessionId, method, params } = message;
    if (id === undefined ? !this.#sessions.has(sessionId) : id < ID_OFFSET) return false;
    if (method === 'Target.attachedToTarget') this.#sessions.add(params?.['sessionId']);
    if (method === 'Target.detachedFromTarget') this.#sessions.delete(params?.['sessionId']);
    const own = { ...message, id: id && id - ID_OFFSET, sessionId: sessionId === this.#root ? undefined : sessionId };
    // The driver expects what it awaited to go on before the next message comes.
    setImmediate(() => this.onmessage?.(JSON.stringify(own)));
    return true;
  }
}
