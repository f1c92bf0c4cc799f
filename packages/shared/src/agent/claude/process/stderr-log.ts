/*
 * Keeps the latest chunks of a process's standard error in memory and hands each to the debug and
 * diagnostic logs, with one known shutdown error reworded.
 */
import { debug, writeDiagnostic } from '../../../utils/debug.ts';

const MAX_ENTRIES = 20;
const TEARDOWN_RACE =
  'hook callback raced turn-end teardown (stream closed): a background tool call was cut off when the turn ended. Expected until background keep-alive lands.';

/** The last that a process said on its standard error: often the only trace of why it ended. */
export class StderrLog {
  #entries: string[] = [];

  get text() {
    return this.#entries.join('\n').trim();
  }

  clear() {
    this.#entries = [];
  }

  add(chunk: string) {
    // Both signs must stand in the same chunk; otherwise it is kept as it came.
    const isRace =
      chunk.includes('Error in hook callback') &&
      (chunk.includes('Stream closed') || chunk.includes('stream closed before response'));
    const shown = isRace ? TEARDOWN_RACE : chunk;
    debug('[SDK stderr]', shown);
    writeDiagnostic(`[SDK stderr] ${shown.trimEnd()}\n`);
    this.#entries.push(isRace ? 'hook callback: Stream closed (turn-end teardown)' : chunk);
    // Counts chunks, not lines: the 21st pushes out the first, however long either is.
    this.#entries = this.#entries.slice(-MAX_ENTRIES);
  }
}
