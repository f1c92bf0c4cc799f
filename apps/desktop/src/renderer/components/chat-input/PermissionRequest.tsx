/*
 * Shows a card that asks whether a tool may run, and turns the pressed button into a response. The
 * answer has two flags: allowing once sends true and false, allowing always true and true, denying
 * false and false. The description is left out when it would only repeat the command that the card
 * already gets.
 */
import type { PermissionRequest as Request } from '@velto/shared/protocol/sessions';
import { Check, Repeat, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button.tsx';
import { RequestCard } from './RequestCard.tsx';
import type { PermissionResponse } from './structured-input.ts';

interface PermissionRequestProps {
  request: Request;
  takesFocus: boolean;
  onResponse: (response: PermissionResponse) => void;
}

/**
 * Drops a leading label of word characters and blanks before comparing: 'Run command: npm test'
 * matches the command 'npm test'. Without a command nothing counts as repeated, so the description
 * stays.
 */
const repeatsCommand = ({ command, description }: Request): boolean =>
  Boolean(command && description?.replace(/^[\w ]+: /, '').trim() === command.trim());

export function PermissionRequest({ request, takesFocus, onResponse }: PermissionRequestProps) {
  const { t } = useTranslation();
  // Focused by script in the effect below, which works on a div only because of its tabIndex; -1
  // keeps it out of the tab order.
  const card = useRef<HTMLDivElement>(null);
  const answer = (allowed: boolean, alwaysAllow: boolean) => onResponse({ type: 'permission', allowed, alwaysAllow });
  // Runs on mount and when takesFocus changes, so other renders don't pull the focus back.
  useEffect(() => {
    // The card and not a button: a key that was meant for the text must not answer.
    if (takesFocus) card.current?.focus();
  }, [takesFocus]);
  return (
    <div ref={card} tabIndex={-1} className="flex min-h-0 flex-col outline-none">
      <RequestCard
        title={t('chat.permissionRequired')}
        tutorialAnchor="permission-banner"
        command={request.command}
        actions={
          <>
            <Button data-tutorial="permission-allow-button" size="sm" onClick={() => answer(true, false)}>
              <Check />
              {t('permission.allow')}
            </Button>
            <Button variant="outline" size="sm" className="bg-paper" onClick={() => answer(true, true)}>
              <Repeat />
              {t('permission.alwaysAllow')}
            </Button>
            <Button
              variant="ghost"
              size="sm"
              className="text-destructive-ink hover:bg-destructive/10 hover:text-destructive-ink"
              onClick={() => answer(false, false)}
            >
              <X />
              {t('permission.deny')}
            </Button>
            <span className="text-faint text-sm sm:ml-auto">{t('permission.alwaysAllowHint')}</span>
          </>
        }
      >
        <span className="text-muted">{t('permission.tool')}</span>{' '}
        <strong className="font-semibold">{request.toolName}</strong>
        {!repeatsCommand(request) && <p className="text-muted line-clamp-3">{request.description}</p>}
      </RequestCard>
    </div>
  );
}
