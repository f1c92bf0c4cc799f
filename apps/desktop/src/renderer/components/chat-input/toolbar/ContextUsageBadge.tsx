import { getModelContextWindow } from '@velto/shared/config/models';
import { Hint } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import type { ContextStatus, FreeFormInputProps } from '../composer/composer-props.ts';

/** The share of the context window at which a backend compacts by itself. */
const COMPACTION_SHARE = 0.775;
const SHOWN_FROM = 80;

/** In percent of the way to that compaction; nothing while it is far off or running. */
export function contextUsage({ isCompacting, inputTokens, contextWindow }: ContextStatus, model = ''): number | null {
  const size = contextWindow || getModelContextWindow(model);
  if (isCompacting || !size || !inputTokens) return null;
  const usage = Math.min(99, Math.round((inputTokens / Math.round(size * COMPACTION_SHARE)) * 100));
  return usage >= SHOWN_FROM ? usage : null;
}

export function ContextUsageBadge({ contextStatus = {}, currentModel, isProcessing, onSubmit }: FreeFormInputProps) {
  const { t } = useTranslation();
  const usage = contextUsage(contextStatus, currentModel);
  if (usage === null) return null;
  const label = t(isProcessing ? 'composer.contextUsedBusy' : 'composer.contextUsed', { usage });
  return (
    <Hint label={label}>
      <button
        type="button"
        aria-label={label}
        aria-disabled={isProcessing}
        className="bg-info/12 text-info-ink h-6 shrink-0 rounded-sm px-1.5 text-sm font-medium tabular-nums aria-disabled:opacity-50"
        onClick={() => !isProcessing && onSubmit('/compact')}
      >
        {usage}%
      </button>
    </Hint>
  );
}
