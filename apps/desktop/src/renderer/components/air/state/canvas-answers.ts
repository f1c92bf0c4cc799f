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

  /** Told of in one change, since each redraws the plane. */
  async read(blockIds: readonly string[]): Promise<void> {
    const readOne = async (blockId: string) => {
      const output = await desktopApi().readAirBlockOutput(...this.#place, blockId);
      return output ? [[blockId, output.text]] : [];
    };
    // What fails is read with all others when the connection is back.
    const read = await Promise.all(blockIds.map((id) => readOne(id).catch((error) => (reportError(error), []))));
    if (read.some(({ length }) => length > 0)) this.#take(Object.fromEntries(read.flat()));
  }

  follow(blocks: readonly AirBlock[]): void {
    const known = this.#readFor;
    const done = blocks.filter(({ status }) => status === 'done');
    this.#readFor = new Map(done.map(({ id, ranAt }) => [id, ranAt]));
    const isNew = ({ id, ranAt }: AirBlock) => (known ? !known.has(id) || known.get(id) !== ranAt : !this.#outputs[id]);
    void this.read(done.filter(isNew).map(({ id }) => id));
  }

  forget(blockId: string): void {
    if (this.#outputs[blockId] !== undefined) this.#take({ [blockId]: undefined });
  }

  #take(outputs: AirOutputs): void {
    this.#outputs = { ...this.#outputs, ...outputs };
    this.#onChange(this.#outputs);
  }
}
