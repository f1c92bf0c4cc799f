interface FrameOptions {
  /** Defines `answer(question)`, and `prepare(data)` if there is any. */
  script: string;
  /** What its page may do besides, as in a content security policy. */
  policy?: string;
  /** Libraries and the like. */
  data?: () => Promise<unknown>;
  patienceMs: number;
}

interface Question {
  /** Had it no answer in time once, it is not asked again: others would wait for it too. */
  key?: string;
  signal?: AbortSignal;
}

/** Loading a library takes a busy machine a while, and is not the question's fault. */
const LONGEST_START_MS = 60_000;
const IDLE_MS = 30_000;

/** Unseen, but laid out: what runs there may measure its texts. */
const UNSEEN = 'position: fixed; top: 0; left: 0; width: 100%; height: 1px; border: 0; opacity: 0';

const pageOf = ({ script, policy = '' }: FrameOptions) => `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline' ${policy}">
<body><script>${script}
addEventListener('message', async ({ source, data, ports: [port] }) => {
  if (source !== parent) return;
  if (data) await prepare(data);
  port.onmessage = async ({ data: question }) => {
    try {
      port.postMessage(await answer(question));
    } catch {
      port.postMessage(undefined);
    }
  };
  port.postMessage('ready');
});
</script>`;

/** A frame while it is open. */
class OpenFrame {
  readonly #holder = document.createElement('div');
  readonly #channel = new MessageChannel();

  constructor(page: string, data: unknown) {
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'allow-scripts');
    frame.srcdoc = page;
    frame.style.cssText = UNSEEN;
    frame.addEventListener('load', () => frame.contentWindow?.postMessage(data, '*', [this.#channel.port2]), {
      once: true,
    });
    this.#holder.inert = true;
    this.#holder.attachShadow({ mode: 'closed' }).append(frame);
    document.body.append(this.#holder);
    this.#channel.port1.start();
  }

  nextMessage(): Promise<unknown> {
    return new Promise((resolve) => {
      this.#channel.port1.addEventListener('message', ({ data }) => resolve(data), { once: true });
    });
  }

  ask(question: unknown): Promise<unknown> {
    const answer = this.nextMessage();
    this.#channel.port1.postMessage(question);
    return answer;
  }

  close(): void {
    this.#channel.port1.close();
    this.#holder.remove();
  }
}

/**
 * For work that no limit can tame: a few words or a small file can keep a library or the browser busy for hours, and
 * nothing interrupts it. The browser gives a sandboxed frame a process of its own, which ends with the frame.
 */
export class FrameApart {
  readonly #options: FrameOptions;
  readonly #endless = new Set<string>();
  #frame: OpenFrame | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #last: Promise<unknown> = Promise.resolve();

  constructor(options: FrameOptions) {
    this.#options = options;
  }

  /** After all that was asked earlier. Nothing where there is no answer in time, or nobody wants one by then. */
  ask(question: unknown, { key, signal }: Question = {}): Promise<unknown> {
    const answer = this.#last.then(() =>
      signal?.aborted || (key && this.#endless.has(key)) ? undefined : this.#answer(question, key),
    );
    this.#last = answer.catch(() => {});
    return answer;
  }

  async #answer(question: unknown, key?: string): Promise<unknown> {
    const { data, patienceMs } = this.#options;
    if (!this.#frame) {
      const prepared = await data?.();
      this.#frame = new OpenFrame(pageOf(this.#options), prepared);
      await this.#unlessLate(this.#frame.nextMessage(), LONGEST_START_MS);
    }
    return this.#frame && this.#unlessLate(this.#frame.ask(question), patienceMs, () => key && this.#endless.add(key));
  }

  async #unlessLate(work: Promise<unknown>, limitMs: number, onLate?: () => void): Promise<unknown> {
    const { promise: givenUp, resolve: giveUp } = Promise.withResolvers<undefined>();
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      onLate?.();
      this.#close();
      giveUp(undefined);
    }, limitMs);
    const result = await Promise.race([work, givenUp]);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#close(), IDLE_MS);
    return result;
  }

  #close(): void {
    this.#frame?.close();
    this.#frame = undefined;
  }
}
