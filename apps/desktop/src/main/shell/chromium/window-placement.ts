import type { Bounds, PageState } from '../types.ts';
import type { Target } from './browser.ts';

interface WindowRecord {
  windowId: number;
  bounds: Partial<{ left: number; top: number; width: number; height: number; windowState: string }>;
}

/**
 * Where a window stands. The browser tells no changes, so the last known place is kept and looked up again
 * whenever something hints at a change.
 */
export class WindowPlacement {
  #target: Target | null = null;
  #bounds: Bounds;
  #state: PageState = 'normal';

  constructor(bounds: Bounds) {
    this.#bounds = bounds;
  }

  get bounds(): Bounds {
    return this.#bounds;
  }

  get state(): PageState {
    return this.#state;
  }

  attach(target: Target): void {
    this.#target = target;
  }

  detach(): void {
    this.#target = null;
  }

  async refresh(): Promise<void> {
    const found = (await this.#target?.send('Browser.getWindowForTarget').catch(() => null)) as WindowRecord | null;
    if (!found) return;
    const { left, top, width, height, windowState } = found.bounds;
    this.#state = windowState === 'minimized' ? 'minimised' : windowState === 'normal' ? 'normal' : 'maximised';
    const old = this.#bounds;
    this.#bounds = { x: left ?? old.x, y: top ?? old.y, width: width ?? old.width, height: height ?? old.height };
  }

  async move({ x, y, width, height }: Partial<Bounds>): Promise<void> {
    this.#bounds = {
      x: x ?? this.#bounds.x,
      y: y ?? this.#bounds.y,
      width: width ?? this.#bounds.width,
      height: height ?? this.#bounds.height,
    };
    // The browser refuses a size for a window that is minimised or maximised.
    if (this.#state !== 'normal') await this.#set({ windowState: 'normal' });
    await this.#set({ left: x, top: y, width, height });
    await this.refresh();
  }

  async setState(state: PageState): Promise<void> {
    const windowState = { normal: 'normal', minimised: 'minimized', maximised: 'maximized' }[state];
    // From minimised to maximised the browser goes only through "normal".
    if (state !== 'normal' && this.#state !== 'normal' && this.#state !== state)
      await this.#set({ windowState: 'normal' });
    this.#state = state;
    await this.#set({ windowState });
  }

  async #set(bounds: object): Promise<void> {
    const target = this.#target;
    const found = (await target?.send('Browser.getWindowForTarget').catch(() => null)) as WindowRecord | null;
    if (found) await target?.send('Browser.setWindowBounds', { windowId: found.windowId, bounds }).catch(() => {});
  }
}
