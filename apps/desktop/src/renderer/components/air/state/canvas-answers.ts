import type { AirBlock } from '@velto/shared/air/spec';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';

/** Answers by block id. */
export type AirOutputs = Readonly<Record<string, string | undefined>>;

/** The answers of a canvas, which are stored beside it and read again whenever a block has a new one. */
export class CanvasAnswers {
  readonly #place: readonly [workspaceId: string, canvasId: string];
  readonly #onChange: (outputs: AirOutputs) => void;
  /** For each block the `ranAt` that its answer was read for. */
  #readFor: Map<string, number | undefined> | undefined;
  #outputs: AirOutputs = {};

  constructor(workspaceId: string, canvasId: string, onChange: (outputs: AirOutputs) => void) {
    this.#place = [workspaceId, canvasId];
    this.#onChange = onChange;
  }

  async readAll(): Promise<void> {
    const all = await desktopApi().readAirBlockOutputs(...this.#place);
    this.#take(Object.fromEntries(all.map(({ blockId, text }) => [blockId, text])));
  }

  async read(blockId: string): Promise<void> {
    try {
      const output = await desktopApi().readAirBlockOutput(...this.#place, blockId);
      if (output) this.#take({ [blockId]: output.text });
    } catch (error) {
      // It is read with all others when the connection is back.
      reportError(error);
    }
  }

  follow(blocks: readonly AirBlock[]): void {
    const known = this.#readFor;
    const done = blocks.filter(({ status }) => status === 'done');
    this.#readFor = new Map(done.map(({ id, ranAt }) => [id, ranAt]));
    const isNew = ({ id, ranAt }: AirBlock) => (known ? !known.has(id) || known.get(id) !== ranAt : !this.#outputs[id]);
    for (const { id } of done.filter(isNew)) void this.read(id);
  }

  forget(blockId: string): void {
    if (this.#outputs[blockId] !== undefined) this.#take({ [blockId]: undefined });
  }

  #take(outputs: AirOutputs): void {
    this.#outputs = { ...this.#outputs, ...outputs };
    this.#onChange(this.#outputs);
  }
}
