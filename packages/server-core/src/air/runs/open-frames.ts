import type { AirFrame } from '@velto/shared/air/spec';
import { canvasKey, type Place } from '../host.ts';

interface FrameRun {
  /** Absent for what a window runs: that names only blocks. */
  frameId?: string;
  blockIds: readonly string[];
}

/** The runs of frames that have yet to end, also while they wait for their user or for another frame. */
export class OpenFrames {
  readonly #runs = new Set<FrameRun & { canvas: string }>();

  async during<T>(place: Place, run: FrameRun, work: () => Promise<T>): Promise<T> {
    const entry = { ...run, canvas: canvasKey(place) };
    this.#runs.add(entry);
    try {
      return await work();
    } finally {
      this.#runs.delete(entry);
    }
  }

  has(place: Place, frame: AirFrame): boolean {
    const isOf = ({ frameId, blockIds }: FrameRun) =>
      frameId ? frameId === frame.id : blockIds.every((id) => frame.blockIds.includes(id));
    return [...this.#runs].some((run) => run.canvas === canvasKey(place) && isOf(run));
  }
}
