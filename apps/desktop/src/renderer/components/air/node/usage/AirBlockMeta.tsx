/*
 * Sums up a block's usage in a row of small figures: time, tokens in and out with their share of
 * the cost, then cache reads, connector costs and the total where they are above zero. Figures are
 * shortened for reading, and the exact token counts and milliseconds go in the tooltips.
 */
import type { AirBlockUsage } from '@velto/shared/air/spec';
import { cn } from '@velto/ui';
import { ArrowDown, ArrowUp, Clock, Layers, Plug, type LucideIcon } from 'lucide-react';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import { fmtCost, fmtMs, fmtTok, grouped } from './format.ts';
import { splitCost } from './usage.ts';

/**
 * The price is left out only when `usd` is undefined; a price of 0 is still printed.
 */
function Figure({ icon: Icon, text, usd, title }: { icon: LucideIcon; text: string; usd?: number; title?: string }) {
  return (
    <span title={title} className="inline-flex items-center gap-1">
      <Icon aria-hidden className="text-ghost size-3" />
      {usd === undefined ? text : `${text} · ${fmtCost(usd)}`}
    </span>
  );
}

/** The receipt under an answer. */
export const AirBlockMeta = memo(function AirBlockMeta(props: { usage: AirBlockUsage; className?: string }) {
  const { t } = useTranslation();
  const { ms, inputTokens, outputTokens, costUsd = 0 } = props.usage;
  const { cacheCreationTokens = 0, cachedTokens = 0, toolCostUsd = 0 } = props.usage;
  const { inputUsd, outputUsd } = splitCost(props.usage);
  // Tokens written to the cache count as input, while those read from it have their own figure.
  // With 1,200 input and 300 written, the arrow shows 1,500.
  const input = inputTokens + cacheCreationTokens;
  // Parts that don't apply become `false` and are filtered out before joining.
  const exact = [
    `↑ ${grouped(inputTokens)} in`,
    cacheCreationTokens > 0 && `cache+ ${grouped(cacheCreationTokens)} (paid)`,
    `↓ ${grouped(outputTokens)} out`,
    cachedTokens > 0 && `cache· ${grouped(cachedTokens)} (read, free)`,
    toolCostUsd > 0 && `tools ${fmtCost(toolCostUsd)}`,
    `· ${ms} ms`,
  ];
  // Spread into a `Figure`, giving the short form as text and the grouped full number as its
  // title.
  const tokens = (key: string, count: number) => ({ text: fmtTok(count), title: t(key, { n: grouped(count) }) });
  const toolCost = fmtCost(toolCostUsd);
  return (
    <div
      title={exact.filter(Boolean).join('  ')}
      className={cn(
        'bg-fill-1 text-faint tabular flex w-fit flex-wrap items-center gap-x-2.5 rounded-xl px-2.5 py-1 text-xs',
        props.className,
      )}
    >
      <Figure icon={Clock} text={fmtMs(ms)} />
      <Figure icon={ArrowUp} usd={inputUsd} {...tokens('air.usage.input', input)} />
      <Figure icon={ArrowDown} usd={outputUsd} {...tokens('air.usage.output', outputTokens)} />
      {cachedTokens > 0 && <Figure icon={Layers} {...tokens('air.usage.cached', cachedTokens)} />}
      {toolCostUsd > 0 && <Figure icon={Plug} text={toolCost} title={t('air.usage.connectors', { cost: toolCost })} />}
      {costUsd + toolCostUsd > 0 && <span className="text-muted font-medium">{fmtCost(costUsd + toolCostUsd)}</span>}
    </div>
  );
});
