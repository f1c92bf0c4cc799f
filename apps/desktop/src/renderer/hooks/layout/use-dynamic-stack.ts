/*
 * Measures the badges of a row, has their margins and fades worked out, and writes the result
 * straight into their inline styles, without a React render. The ref callback arranges once on
 * attachment, then again whenever the row's size or its content changes, until its clean-up
 * disconnects both observers.
 */
import { useCallback, type RefCallback } from 'react';
import { stackBadges, type StackedBadge, type StackOptions } from './badge-stack.ts';

function maskOf({ fade }: StackedBadge): string {
  if (!fade) return '';
  const faded = `rgb(0 0 0 / ${fade.alpha})`;
  return `linear-gradient(to right, black calc(100% - ${fade.start}px), ${faded} calc(100% - ${fade.end}px))`;
}

function arrange(row: HTMLElement, options: StackOptions): void {
  const badges = [...row.children] as HTMLElement[];
  // All widths are read before any style is written, and offsetWidth leaves margins out, so an
  // earlier arrangement's margins aren't counted.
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
      // Attributes stay unobserved: arrange writes styles, which would otherwise call it again
      // without end.
      children.observe(row, { childList: true, characterData: true, subtree: true });
      return () => {
        size.disconnect();
        children.disconnect();
      };
    },
    [gap, minVisible, reservedStart],
  );
}
