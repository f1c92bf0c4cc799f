/*
 * Shows an automation as a card that unfolds to tell when it runs and what it does. The card holds
 * nothing but its folded state; enabling and testing are passed up to the owner through callbacks.
 * AutomationActionPreview is exported so that the list of actions can also be drawn without the
 * card.
 */
import { DEFAULT_WEBHOOK_METHOD } from '@velto/shared/automations/constants';
import { i18n } from '@velto/shared/i18n/instance';
import { cn } from '@velto/ui';
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { AutomationAction, AutomationListItem } from '../../lib/automations/types.ts';
import { Button } from '../ui/button.tsx';
import { Switch } from '../ui/switch.tsx';
import { ActionTypeIcon, AutomationAvatar } from './marks.tsx';
import { deriveAutomationSummary, getEventDisplayName } from './model/events.ts';

/**
 * Gives the one line that stands for an action, chosen by its type. A webhook with method PUT
 * reads "PUT" followed by its URL, and one without a method shows the default. What is neither
 * webhook, deny, air nor flow is read as a prompt.
 */
function previewOf(action: AutomationAction): string | undefined {
  if (action.type === 'webhook') return `${action.method ?? DEFAULT_WEBHOOK_METHOD} ${action.url}`;
  if (action.type === 'deny') return action.reason;
  // This is a plain function, not a component or hook, so it translates through the shared i18n
  // instance instead of useTranslation.
  if (action.type === 'air') return i18n.t('automations.runsFrame');
  return action.type === 'flow' ? action.flow : action.prompt;
}

export function AutomationActionPreview({ actions }: { actions: AutomationAction[] }) {
  // Actions are keyed by their position, which is enough here because these rows keep no state in
  // this component.
  return actions.map((action, index) => (
    <div key={index} className="flex gap-2">
      <ActionTypeIcon type={action.type} />
      <span className="line-clamp-2 wrap-anywhere">{previewOf(action)}</span>
    </div>
  ));
}

/**
 * Without onTest the unfolded card has no test button. Without onToggleEnabled the switch is still
 * drawn, but moving it reports to nobody.
 */
interface AutomationCardProps {
  automation: AutomationListItem;
  defaultExpanded?: boolean;
  onToggleEnabled?: (enabled: boolean) => void;
  onTest?: () => void;
}

export function AutomationCard({ automation, defaultExpanded = false, onToggleEnabled, onTest }: AutomationCardProps) {
  const { t } = useTranslation();
  // defaultExpanded counts for the first render only; a later change of the prop doesn't fold or
  // unfold the card.
  const [isExpanded, setExpanded] = useState(defaultExpanded);
  const { name, event, enabled, matcher, cron, actions } = automation;
  // The switch stands beside the unfolding button, not inside it, since a button may not contain
  // another control and toggling must not unfold the card. Its position follows
  // automation.enabled, so it depends on the owner passing the changed automation back.
  return (
    <div className={cn('ring-line-strong rounded-lg ring-1', !enabled && 'opacity-50')}>
      <div className="flex items-center gap-3 pr-3">
        <button
          type="button"
          aria-expanded={isExpanded}
          className="flex min-w-0 flex-1 items-center gap-2.5 p-3 text-left"
          onClick={() => setExpanded(!isExpanded)}
        >
          <ChevronRight className={cn('text-faint size-3.5 shrink-0', isExpanded && 'rotate-90')} />
          <AutomationAvatar event={event} size="sm" />
          <span className="grid">
            <span className="truncate font-medium">{name}</span>
            <span className="text-muted truncate text-sm">{deriveAutomationSummary(automation)}</span>
          </span>
        </button>
        <Switch aria-label={name} checked={enabled} onCheckedChange={(on) => onToggleEnabled?.(on)} />
      </div>
      {isExpanded && (
        <div className="border-line flex flex-col gap-1.5 border-t p-3">
          <h3 className="text-muted text-sm font-medium">{t('automations.sectionWhen')}</h3>
          <p>
            {getEventDisplayName(event)}{' '}
            {matcher && (
              <>
                {t('automations.matching')} <code>{matcher}</code>
              </>
            )}{' '}
            {cron && (
              <>
                {t('automations.at')} <code>{cron}</code>
              </>
            )}
          </p>
          <h3 className="text-muted mt-1.5 text-sm font-medium">{t('automations.sectionThen')}</h3>
          <AutomationActionPreview actions={actions} />
          {onTest && (
            <Button variant="outline" size="sm" className="mt-1.5 self-start" onClick={() => onTest()}>
              {t('automations.runTest')}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
