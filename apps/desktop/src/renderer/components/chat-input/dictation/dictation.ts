import { UNSPACED } from '@velto/shared/utils/unspaced';

export type DictationState = 'idle' | 'recording' | 'transcribing';

export interface DictationHost {
  /** `replaces` is the text that was handed over last; an empty text takes it back. */
  onText: (text: string, replaces?: string) => void;
  /** What has been heard so far, while it records. */
  onInterim?: (text: string) => void;
  onState: (state: DictationState) => void;
  onError: (error: unknown) => void;
  /** Somebody has unplugged it, or taken the right to it. What it has heard until then is read. */
  onMicrophoneGone?: () => void;
  transcribe: (audio: Blob) => Promise<string>;
}

export const INTERIM_MS = 2200;

/** One recording, from the press that starts it to its final text. It holds the microphone only while it records. */
export class Dictation {
  readonly #host: DictationHost;
  readonly #chunks: Blob[] = [];
  #recorder?: MediaRecorder;
  #stream?: MediaStream;
  #pass?: Promise<void>;
  #shown = '';
  #ending?: 'keep' | 'discard';

  constructor(host: DictationHost) {
    this.#host = host;
  }

  async start(): Promise<void> {
    try {
      this.#stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      // Ended while the browser was still asking: nobody else would stop this stream.
      if (this.#ending) return this.#release();
      for (const track of this.#stream.getTracks()) track.addEventListener('ended', () => this.#loseMicrophone());
      this.#recorder = new MediaRecorder(this.#stream);
      this.#recorder.addEventListener('dataavailable', ({ data }) => this.#take(data));
      this.#recorder.addEventListener('stop', () => void this.#finish());
      this.#recorder.start(INTERIM_MS);
      this.#host.onState('recording');
    } catch (error) {
      this.#release();
      if (this.#ending) return;
      this.#host.onError(error);
      this.#host.onState('idle');
    }
  }

  /** What is still being read can be given up as well, since the first reading waits for the model's download. */
  end(how: 'keep' | 'discard'): void {
    if (this.#ending === how || this.#ending === 'discard') return;
    const isRecording = this.#recorder && !this.#ending;
    this.#ending = how;
    if (isRecording) this.#recorder!.stop();
    else this.#host.onState('idle');
    this.#release();
  }

  #loseMicrophone(): void {
    if (this.#ending) return;
    this.#host.onMicrophoneGone?.();
    this.end('keep');
  }

  #release(): void {
    for (const track of this.#stream?.getTracks() ?? []) track.stop();
  }

  /** Each reading takes the whole recording, so one that falls due during another is left out. */
  #take(chunk: Blob): void {
    if (chunk.size > 0) this.#chunks.push(chunk);
    if (this.#pass || this.#ending || this.#chunks.length === 0) return;
    this.#pass = this.#read()
      .then((text) => {
        if (!text || this.#ending === 'discard') return;
        this.#host.onInterim?.(text);
        this.#show(text);
      })
      // Later on only a preview is missing. The first tells that nothing can be read, before it is all spoken in vain.
      .catch(() => void (this.#shown || this.end('keep')))
      .finally(() => (this.#pass = undefined));
  }

  async #finish(): Promise<void> {
    this.#release();
    if (this.#ending === 'discard' || this.#chunks.length === 0) {
      this.#show('');
      return this.#host.onState('idle');
    }
    this.#ending = 'keep';
    this.#host.onState('transcribing');
    await this.#pass;
    const result = await this.#read().then(
      (text) => () => this.#show(text),
      (error: unknown) => () => this.#host.onError(error),
    );
    if (this.#isGivenUp()) return;
    result();
    this.#host.onState('idle');
  }

  #isGivenUp(): boolean {
    return this.#ending === 'discard';
  }

  async #read(): Promise<string> {
    return (await this.#host.transcribe(new Blob(this.#chunks, { type: this.#recorder?.mimeType }))).trim();
  }

  #show(text: string): void {
    if (text || this.#shown) this.#host.onText(text, this.#shown || undefined);
    this.#shown = text;
  }
}

const UNSPACED_LETTER = new RegExp(`[${UNSPACED}]`, 'u');
const gapBetween = (left: string, right: string): string =>
  left && right && !UNSPACED_LETTER.test(left.slice(-1) + right.charAt(0)) ? ' ' : '';

/** The preview ends at the caret, unless the user has moved that. A short one may stand elsewhere in the text, too. */
function findPreview(draft: string, caret: number, preview: string): number {
  return draft.endsWith(preview, caret) ? caret - preview.length : draft.lastIndexOf(preview);
}

/** A preview that the user has edited is theirs: the new text then goes in at the caret. */
export function placeDictated(draft: string, caret: number, heard: string, replaces?: string) {
  const found = replaces ? findPreview(draft, caret, replaces) : -1;
  const [from, to] = found < 0 ? [caret, caret] : [found, found + replaces!.length];
  const [before, after] = [draft.slice(0, from), draft.slice(to)];
  // What is taken back had brought a blank.
  if (!heard && /(?:^|\s)$/.test(before)) return { text: before + after.replace(/^ /, ''), caret: from };
  const head = before + (/\S$/.test(before) ? gapBetween(before, heard) : '') + heard;
  const gap = /^[\p{L}\p{N}]/u.test(after) ? gapBetween(heard, after) : '';
  return { text: head + gap + after, caret: head.length };
}
