/*
 * Draws the card that asks whether a command may run with administrator rights, and turns the
 * clicks into one response object. The ticked state lives here and only matters on approval:
 * cancelling sends a plain refusal, whatever the checkbox says. Reason and impact are optional
 * rows, and both are translated with the same `said` value from the request.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { escapeToLine, ForeignText } from '@velto/ui';
import { Check, X } from 'lucide-react';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Said } from '@velto/core/said';
import { Button } from '../../ui/button.tsx';
import { RequestCard } from './RequestCard.tsx';
import type { AdminApprovalRequestData, AdminApprovalResponse } from './structured-input.ts';

const DEFAULT_REMEMBER_MINUTES = 10;

interface AdminApprovalRequestProps {
  data: AdminApprovalRequestData;
  onResponse: (response: AdminApprovalResponse) => void;
}

function Detail({ label, text, said }: { label: string; text: string; said?: Said }) {
  return (
    <p className="text-muted">
      <span className="text-foreground font-medium">{label}</span>{' '}
      <ForeignText>{translateEngineText(text, said)}</ForeignText>
    </p>
  );
}

export function AdminApprovalRequest({ data, onResponse }: AdminApprovalRequestProps) {
  const { t } = useTranslation();
  // Ties the label to the checkbox, so that a click on the words ticks it too.
  const id = useId();
  const [isRemembered, setRemembered] = useState(false);
  // `??` falls back only when the request names no time, so a given 0 stays 0.
  const minutes = data.rememberForMinutes ?? DEFAULT_REMEMBER_MINUTES;
  // Spreading `false` adds nothing, so the key is left out, not set to undefined, while the box is
  // unticked. Ticked with no time in the request, the response carries `rememberForMinutes: 10`.
  const approve = () =>
    onResponse({ type: 'admin_approval', approved: true, ...(isRemembered && { rememberForMinutes: minutes }) });
  return (
    <RequestCard
      title={t('chat.adminApprovalRequired')}
      folder={data.folder}
      command={data.command}
      actions={
        <>
          <Button size="sm" onClick={approve}>
            <Check />
            {t('permission.approve')}
          </Button>
          <Button variant="ghost" size="sm" onClick={() => onResponse({ type: 'admin_approval', approved: false })}>
            <X />
            {t('common.cancel')}
          </Button>
          <label htmlFor={id} className="text-muted ml-auto flex items-center gap-2 text-sm select-none">
            <input
              id={id}
              type="checkbox"
              title={t('permission.rememberExactly', { minutes })}
              className="accent-accent"
              checked={isRemembered}
              onChange={(event) => setRemembered(event.target.checked)}
            />
            {t('permission.rememberFor', { count: minutes })}
          </label>
        </>
      }
    >
      <p>
        {t('permission.adminBody', { app: escapeToLine(data.appName ?? data.command) })}
        {data.requiresSystemPrompt && ` ${t('permission.systemPrompt')}`}
      </p>
      {data.reason && <Detail label={t('permission.why')} text={data.reason} said={data.said} />}
      {data.impact && <Detail label={t('permission.impact')} text={data.impact} said={data.said} />}
    </RequestCard>
  );
}
