import { translateEngineText } from '@velto/shared/i18n/engine-text';
import type { PermissionRequest as Request } from '@velto/shared/protocol/sessions';
import { Check, Repeat, Undo2, X } from 'lucide-react';
import { escapeToLine, ForeignBlock, ForeignText, type FileChange } from '@velto/ui';
import { lazy, Suspense, useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';
import { RequestCard } from './RequestCard.tsx';
import { nameRequestedTool } from '../../../lib/text/tool-name.ts';
import type { PermissionResponse } from './structured-input.ts';

// The highlighter of changes is large, and most sessions ask about commands.
const ChangesView = lazy(() => import('@velto/ui/diff').then((module) => ({ default: module.ChangesView })));

interface PermissionRequestProps {
  request: Request;
  /** What the call would do to files; null while that is being read. */
  changes: FileChange[] | null;
  onResponse: (response: PermissionResponse) => void;
}

/** The name of the tool stands above it already. */
const shownCommand = ({ command, toolName, payload }: Request): string =>
  [command !== toolName && command, payload].filter(Boolean).join('\n');

/** A yes for good mostly covers more than the call that is shown. */
function AlwaysAllowHint({ coverage, type, source }: Pick<Request, 'coverage' | 'type' | 'source'>) {
  const { t } = useTranslation();
  const describe = () => {
    if (coverage === null) return t('permission.coversNothing');
    if (!coverage || ('program' in coverage && coverage.isExact)) return t('permission.coversThis');
    if ('sends' in coverage) return t('permission.coversSends');
    if ('host' in coverage) return t('permission.coversHost', { name: escapeToLine(coverage.host) });
    const name = escapeToLine(
      'tool' in coverage ? nameRequestedTool({ toolName: coverage.tool, source }) : coverage.program,
    );
    const isForPlaces = 'program' in coverage || type === 'file_write';
    return t(isForPlaces ? 'permission.coversHere' : 'permission.coversAll', { name });
  };
  return (
    // A name can be endless, and would leave no room for the command.
    <p className="text-faint max-h-16 overflow-y-auto text-sm wrap-anywhere sm:ml-auto sm:text-right">{describe()}</p>
  );
}

/** Stands beside what may still be loading, and says when that is drawn. */
function Drawn({ onDrawn }: { onDrawn: () => void }) {
  const report = useEffectEvent(onDrawn);
  useEffect(() => report(), []);
  return null;
}

export function PermissionRequest({ request, changes, onResponse }: PermissionRequestProps) {
  const { t } = useTranslation();
  const answer = (allowed: boolean, alwaysAllow: boolean) => onResponse({ type: 'permission', allowed, alwaysAllow });
  // Until then nobody can know what the yes is for.
  const [drawnId, setDrawnId] = useState<string>();
  const isShown = changes !== null && (changes.length === 0 || drawnId === request.requestId);
  // Asked once it has happened: a no takes it back.
  const isPast = request.type === 'settings_change';
  // What can't be taken back in a browser is asked about every time.
  const canRemember = (request.toolName !== 'browser_tool' || Boolean(request.coverage)) && !isPast;
  return (
    <RequestCard
      title={t(isPast ? 'permission.settingsChanged' : 'chat.permissionRequired')}
      tutorialAnchor="permission-banner"
      folder={request.folder}
      command={shownCommand(request)}
      preview={
        Boolean(changes?.length) && (
          // A path that stays at the top can be longer than the card, and would cover all that is written to it.
          <div className="bg-popover ring-line mt-2.5 overflow-clip rounded-md ring-1 ring-inset [&_h3]:static">
            <Suspense fallback={<ForeignBlock isCode>{request.command}</ForeignBlock>}>
              {changes && <ChangesView changes={changes} consolidated />}
              <Drawn key={request.requestId} onDrawn={() => setDrawnId(request.requestId)} />
            </Suspense>
          </div>
        )
      }
      actions={
        <>
          <Button
            data-tutorial="permission-allow-button"
            size="sm"
            disabled={!isShown}
            onClick={() => answer(true, false)}
          >
            <Check />
            {t(isPast ? 'permission.keepChange' : 'permission.allow')}
          </Button>
          {canRemember && request.coverage !== null && (
            <Button
              variant="outline"
              size="sm"
              className="bg-paper"
              disabled={!isShown}
              onClick={() => answer(true, true)}
            >
              <Repeat />
              {t('permission.alwaysAllow')}
            </Button>
          )}
          <Button
            variant="ghost"
            size="sm"
            className="text-destructive-ink hover:bg-destructive/10 hover:text-destructive-ink"
            disabled={isPast && !isShown}
            onClick={() => answer(false, false)}
          >
            {isPast ? <Undo2 /> : <X />}
            {t(isPast ? 'permission.takeBack' : 'permission.deny')}
          </Button>
          {canRemember && <AlwaysAllowHint coverage={request.coverage} type={request.type} source={request.source} />}
        </>
      }
    >
      {!isPast && (
        <>
          <span className="text-muted">{t('permission.tool')}</span>{' '}
          <ForeignText className="font-semibold">{nameRequestedTool(request)}</ForeignText>
        </>
      )}
      {!request.saysCommand && request.description && (
        <ForeignText className="text-muted block">{translateEngineText(request.description, request.said)}</ForeignText>
      )}
      {isPast && request.reason && (
        <ForeignBlock isCode className="mt-2.5">
          {request.reason}
        </ForeignBlock>
      )}
    </RequestCard>
  );
}
