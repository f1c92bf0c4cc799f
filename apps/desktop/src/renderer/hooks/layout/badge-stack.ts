import { useCallback, type RefCallback } from 'react';

interface StackOptions {
  gap?: number;
  /** The narrowest strip of a covered badge that stays in view. */
  minVisible?: number;
  /** Room that is kept free once the badges overlap, at most one gap. */
  reservedStart?: number;
}

interface StackedBadge {
  marginLeft: number;
  /** Distances are from the badge's right edge. */
  fade?: { alpha: number; start: number; end: number };
}

/** The fade begins a little before two badges touch. */
const FADE_FROM_GAP = 4;
const FADE_LENGTH = 36;

function marginsAfter(widths: readonly number[], room: number, options: Required<StackOptions>): number[] {
  const { gap, minVisible, reservedStart } = options;
  const covered = widths.slice(0, -1);
  const total = widths.reduce((sum, width) => sum + width, 0);
  if (total + covered.length * gap <= room) return covered.map(() => gap);
  const space = Math.max(0, room - Math.min(reservedStart, gap));
  const strip = Math.max(minVisible, (space - (widths.at(-1) ?? 0)) / covered.length);
  const narrowest = Math.min(...covered);
  const even = Math.min(gap, (space - total) / covered.length);
  // Even margins first; they blend into even strips, so that nothing jumps while a panel is dragged.
  const blend = strip >= narrowest ? 0 : Math.min(1, (narrowest - strip) / (narrowest * 0.5));
  return covered.map((width) => even * (1 - blend) + (strip - width) * blend);
}

function fadeOf(width: number, marginAfter: number | undefined): StackedBadge['fade'] {
  if (marginAfter === undefined || marginAfter >= FADE_FROM_GAP) return undefined;
  const alpha = 1 - 0.66 * Math.min(1, (FADE_FROM_GAP - marginAfter) / FADE_LENGTH);
  const end = Math.max(0, -marginAfter - 24);
  return { alpha, end, start: Math.min(width - 12, end + FADE_LENGTH) };
}

/** Fits badges into a row: first the gaps shrink, then each badge slides over the one before it. */
export function stackBadges(widths: readonly number[], room: number, options: StackOptions = {}): StackedBadge[] {
  const { gap = 8, minVisible = 20, reservedStart = 0 } = options;
  const margins = marginsAfter(widths, room, { gap, minVisible, reservedStart });
  const isTight = margins.some((margin) => margin !== gap);
  return widths.map((width, index) => ({
    marginLeft: margins[index - 1] ?? 0,
    fade: isTight ? fadeOf(width, margins[index]) : undefined,
  }));
}

function maskOf({ fade }: StackedBadge): string {
  if (!fade) return '';
  const faded = `rgb(0 0 0 / ${fade.alpha})`;
  return `linear-gradient(to right, black calc(100% - ${fade.start}px), ${faded} calc(100% - ${fade.end}px))`;
}

function arrange(row: HTMLElement, options: StackOptions): void {
  const badges = [...row.children] as HTMLElement[];
  const widths = badges.map(({ offsetWidth }) => offsetWidth);
  for (const [index, place] of stackBadges(widths, row.clientWidth, options).entries()) {
    Object.assign(badges[index]!.style, {
      marginLeft: `${place.marginLeft}px`,
      maskImage: maskOf(place),
      position: 'relative',
      zIndex: String(index),
    });
  }
}

/** For a flex row of opaque badges that has no gap and clips. It writes their styles itself, so a drag never lags. */
export function useDynamicStack({ gap, minVisible, reservedStart }: StackOptions = {}): RefCallback<HTMLElement> {
  return useCallback(
    (row) => {
      if (!row) return undefined;
      const update = () => arrange(row, { gap, minVisible, reservedStart });
      const size = new ResizeObserver(update);
      const children = new MutationObserver(update);
      update();
      size.observe(row);
      children.observe(row, { childList: true, characterData: true, subtree: true });
      return () => {
        size.disconnect();
        children.disconnect();
      };
    },
    [gap, minVisible, reservedStart],
  );
}
