import type { Bounds, PageState } from '../types.ts';
import type { Target } from './browser.ts';

interface WindowRecord {
  windowId: number;
  bounds: Partial<{ left: number; top: number; width: number; height: number; windowState: string }>;
}

/** Bounds don't include the frame that the desktop draws around a window. */
const FRAME = { top: 36, side: 8 };

/** The nearest place for a window that lies wholly in the work area; null when it is there already. */
export function fitInto(area: Bounds, { x, y, width, height }: Bounds): Bounds | null {
  const right = area.x + area.width;
  const bottom = area.y + area.height;
  if (x >= area.x && y >= area.y && x + width <= right && y + height <= bottom) return null;
  const size = {
    width: Math.min(width, area.width - 2 * FRAME.side),
    height: Math.min(height, area.height - FRAME.top - FRAME.side),
  };
  return {
    x: Math.max(area.x + FRAME.side, Math.min(x, right - FRAME.side - size.width)),
    y: Math.max(area.y + FRAME.top, Math.min(y, bottom - FRAME.side - size.height)),
    ...size,
  };
}

/**
 * Where a window stands. The browser tells no changes, so the last known place is kept and looked up again
 * whenever something hints at a change.
 */
export class WindowPlacement {
  #target: Target | null = null;
  #bounds: Bounds;
  #state: PageState = 'normal';
  #moving: Promise<void> = Promise.resolve();
  #asked: Partial<Bounds> = {};
  #opensMaximised: boolean;
  #isFitted = false;
  #isFullScreen = false;

  constructor(bounds: Bounds, opensMaximised = false) {
    this.#bounds = bounds;
    this.#opensMaximised = opensMaximised;
  }

  get bounds(): Bounds {
    return this.#bounds;
  }

  get state(): PageState {
    return this.#state;
  }

  attach(target: Target): void {
    this.#target = target;
    this.#isFitted = false;
  }

  detach(): void {
    this.#target = null;
  }

  async refresh(): Promise<void> {
    const found = (await this.#target?.send('Browser.getWindowForTarget').catch(() => null)) as WindowRecord | null;
    if (!found) return;
    const { left, top, width, height, windowState } = found.bounds;
    this.#state = windowState === 'minimized' ? 'minimised' : windowState === 'normal' ? 'normal' : 'maximised';
    this.#isFullScreen = windowState === 'fullscreen';
    // Full screen has no frame: a window restored to it would have its title bar above the screen.
    if (this.#isFullScreen) return;
    const old = this.#bounds;
    this.#bounds = { x: left ?? old.x, y: top ?? old.y, width: width ?? old.width, height: height ?? old.height };
  }

  /** Only for a window that has just opened: where its user puts it later is the user's business. */
  async fitOnce(workArea: Bounds): Promise<void> {
    if (this.#isFitted) return;
    this.#isFitted = true;
    await this.#moving;
    await this.refresh();
    // The window system may still be on its way to the place that was asked for.
    const fitted = this.#state === 'normal' && fitInto(workArea, { ...this.#bounds, ...this.#asked });
    if (fitted) await this.move(fitted);
    // Not before: it would take its place on a larger screen again once it is no longer maximised.
    if (this.#opensMaximised) await this.setState('maximised');
    this.#opensMaximised = false;
  }

  move(bounds: Partial<Bounds>): Promise<void> {
    this.#moving = this.#move(bounds);
    return this.#moving;
  }

  async #move(asked: Partial<Bounds>): Promise<void> {
    const { x, y, width, height } = asked;
    this.#asked = asked;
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
    // The browser makes such a step only through "normal". From maximised to minimised that would undo the first.
    const isRefused = this.#isFullScreen || (this.#state === 'minimised' && state === 'maximised');
    this.#state = state;
    if (isRefused && state !== 'normal') await this.#set({ windowState: 'normal' });
    await this.#set({ windowState });
  }

  async #set(bounds: object): Promise<void> {
    const target = this.#target;
    const found = (await target?.send('Browser.getWindowForTarget').catch(() => null)) as WindowRecord | null;
    if (found) await target?.send('Browser.setWindowBounds', { windowId: found.windowId, bounds }).catch(() => {});
  }
}
