/*
 * Shows one action of an automation as a numbered row with an icon and a description that depends
 * on its type. Prompts get their mentions highlighted and their overrides listed as badges, while
 * flows are shown by title along with their params. Much of the text comes from the config, and
 * most of it passes through escapeHidden before it is drawn.
 */
import type { PromptAction } from '@velto/shared/automations/action-schema';
import { DEFAULT_WEBHOOK_METHOD } from '@velto/shared/automations/constants';
import { THINKING_LEVELS } from '@velto/shared/config/models/thinking';
import { escapeHidden } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { useFlowTitle } from '../../../atoms/entities/flows.ts';
import type { AutomationAction } from '../../../lib/automations/types.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { ActionTypeIcon } from '../marks.tsx';

/**
 * Draws the prompt's text, then a badge for each setting that differs from the defaults by being
 * set.
 */
function Prompt({ prompt, llmConnection, model, thinkingLevel }: PromptAction) {
  const { t } = useTranslation();
  // A level that isn't in the list has no translated name, so its stored id is shown instead.
  const level = THINKING_LEVELS.find(({ id }) => id === thinkingLevel);
  // Pairs of label and value; the filter drops those without a value, and with none left the row
  // of badges is not drawn.
  const overrides = [
    [t('automations.labelConnection'), llmConnection],
    [t('automations.labelModel'), model],
    [t('automations.labelThinking'), level ? t(level.nameKey) : thinkingLevel],
  ].filter(([, value]) => value);
  // Every second piece is a mention.
  const pieces = escapeHidden(prompt || '').split(/(@\w[\w-]*)/);
  return (
    <>
      {!prompt && <i className="text-muted">{t('automations.emptyPrompt')}</i>}
      {pieces.map((piece, index) =>
        index % 2 ? (
          <span key={index} className="text-accent-ink font-medium">
            {piece}
          </span>
        ) : (
          piece
        ),
      )}
      {overrides.length > 0 && (
        <div className="mt-1.5 flex flex-wrap gap-1.5">
          {overrides.map(([label, value]) => (
            <Badge key={label} variant="secondary" title={`${label}: ${value}`} className="max-w-56 truncate font-mono">
              {value}
            </Badge>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * A component of its own because it calls a hook, which Content can't do inside one branch of its
 * switch.
 */
const FlowTitle = ({ slug }: { slug: string }) => escapeHidden(useFlowTitle(slug));

/**
 * The switch runs over the action's type, which also narrows it, so each branch can read the
 * fields of its own kind.
 */
function Content({ action }: { action: AutomationAction }) {
  const { t } = useTranslation();
  switch (action.type) {
    case 'prompt':
      return <Prompt {...action} />;
    // A webhook may leave out its method; the shared default is then shown.
    case 'webhook':
      return (
        <>
          <span className="text-accent-ink font-mono">{action.method ?? DEFAULT_WEBHOOK_METHOD}</span>{' '}
          {escapeHidden(action.url)}
          {action.bodyFormat && <span className="text-faint"> ({action.bodyFormat})</span>}
        </>
      );
    case 'deny':
      return (
        <>
          <span className="text-info-ink font-medium">{t('automations.denyLabel')}</span>{' '}
          {action.reason || t('automations.denyNoReason')}
        </>
      );
    case 'air':
      return t('automations.runsFrame');
    // Params are listed as "name: value" pairs joined by commas. Without params the paragraph
    // stays empty.
    case 'flow':
      return (
        <>
          <FlowTitle slug={action.flow} />
          <p className="text-muted">
            {escapeHidden(
              Object.entries(action.params ?? {})
                .map(([name, value]) => `${name}: ${value}`)
                .join(', '),
            )}
          </p>
          {action.wait && <p className="text-muted">{t('automations.flowWaits')}</p>}
        </>
      );
  }
}

/**
 * The index counts from 0 and the shown number from 1. Content keeps its line breaks through the
 * whitespace class, so a prompt of several lines appears as written.
 */
export function AutomationActionRow({ action, index }: { action: AutomationAction; index: number }) {
  return (
    <div className="flex gap-2 px-4 py-3">
      <span className="text-faint tabular w-4 shrink-0 text-right">{index + 1}.</span>
      <ActionTypeIcon type={action.type} />
      <div className="min-w-0 wrap-anywhere whitespace-break-spaces">
        <Content action={action} />
      </div>
    </div>
  );
}
