/*
 * Reads the scroll position, size and focused element of the open page, for the lines that
 * commands add to their reports. A script runs in the page, its answer is checked field by field,
 * and describeActive turns the focus part into text. A page that can't be read gives undefined
 * instead of an error, so a finished action isn't reported as failed.
 */
import { z } from 'zod';
import type { BrowserPaneFns } from '../browser-pane-fns.ts';
import { shortText } from './report.ts';

/**
 * A field that is missing or of the wrong type falls back alone, so a null role becomes "" and the
 * other fields survive.
 */
const text = z.string().catch('');
const number = z.number().catch(0);

/** The page decides what its own properties answer. */
const PageMetricsSchema = z.object({
  url: text,
  title: text,
  viewportWidth: number,
  viewportHeight: number,
  scrollX: number,
  scrollY: number,
  maxScrollX: number,
  maxScrollY: number,
  activeElementTag: text,
  activeElementRole: text,
  activeElementId: text,
  activeElementName: text,
});

type PageMetrics = z.infer<typeof PageMetricsSchema>;

/**
 * The viewport is among the maxima, so the scrollable distance can't be negative: 3000 high in a
 * window of 800 gives 2200, and 500 high gives 0.
 */
const READ_METRICS = `(() => {
  const { documentElement: root, body, activeElement: active } = document;
  const beyond = (size, viewport) => Math.max(root?.[size] ?? 0, body?.[size] ?? 0, viewport) - viewport;
  return {
    url: location.href,
    title: document.title,
    viewportWidth: innerWidth,
    viewportHeight: innerHeight,
    scrollX,
    scrollY,
    maxScrollX: beyond('scrollWidth', innerWidth),
    maxScrollY: beyond('scrollHeight', innerHeight),
    activeElementTag: active?.localName,
    activeElementRole: active?.getAttribute('role'),
    activeElementId: active?.id,
    activeElementName:
      active?.getAttribute('name') || active?.getAttribute('aria-label') || active?.textContent.trim().slice(0, 80),
  };
})()`;

export const safeEvaluate = (fns: BrowserPaneFns, expression: string): Promise<unknown> =>
  fns.evaluate(expression).catch(() => undefined);

export async function getPageMetrics(fns: BrowserPaneFns): Promise<PageMetrics | undefined> {
  // When evaluation failed, the schema gets undefined, the parse fails and data is undefined.
  return PageMetricsSchema.safeParse(await safeEvaluate(fns, READ_METRICS)).data;
}

/**
 * An input with id "email" and name "Email" but no role gives: input#email "Email". Empty parts
 * add nothing.
 */
export function describeActive(metrics: PageMetrics | undefined): string {
  if (!metrics) return 'unknown';
  const { activeElementTag: tag, activeElementId: id, activeElementRole: role, activeElementName: name } = metrics;
  return [tag || 'unknown', id && `#${id}`, role && ` role=${role}`, name && ` "${shortText(name, 60)}"`].join('');
}
