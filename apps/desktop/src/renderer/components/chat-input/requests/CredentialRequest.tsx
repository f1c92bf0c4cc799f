/*
 * Asks for a credential inside the common request card. The form wraps the card and hands its
 * child function the fields, whether they are complete, and a cancel function, so the fields can
 * scroll in the body while the buttons stay in the action row.
 */
import type { CredentialResponse } from '@velto/shared/protocol/sessions';
import { ForeignText } from '@velto/ui';
import { Check, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { PendingCredentialRequest } from '../../../event-processor/index.ts';
import { CredentialForm } from '../../credential/CredentialForm.tsx';
import { Button } from '../../ui/button.tsx';
import { RequestCard } from './RequestCard.tsx';

interface CredentialRequestProps {
  request: PendingCredentialRequest;
  onResponse: (response: CredentialResponse) => void;
}

/**
 * Neither button calls `onResponse` here: Save is a submit button and Cancel calls what the form
 * passed in, so both answers go through `CredentialForm`. Cancel needs `type="button"`, as a plain
 * button in a form submits it.
 */
export function CredentialRequest({ request, onResponse }: CredentialRequestProps) {
  const { t } = useTranslation();
  return (
    <CredentialForm spec={request} onResponse={onResponse} className="flex min-h-0 flex-col">
      {(fields, isComplete, cancel) => (
        <RequestCard
          title={t('auth.titleCredential', { name: request.sourceName })}
          actions={
            <>
              <Button type="submit" size="sm" disabled={!isComplete}>
                <Check />
                {t('common.save')}
              </Button>
              <Button type="button" variant="ghost" size="sm" onClick={cancel}>
                <X />
                {t('common.cancel')}
              </Button>
            </>
          }
        >
          {request.description && <ForeignText className="text-muted block">{request.description}</ForeignText>}
          {fields}
          {request.hint && <ForeignText className="text-faint mt-2 block text-sm">{request.hint}</ForeignText>}
        </RequestCard>
      )}
    </CredentialForm>
  );
}
