/*
 * Renders what accompanies a block's text: the state of its run below the reply, and the list of
 * its files. The run state is tested in the order queued, error, idle, and other states show
 * nothing. Neither component keeps state of its own; reruns and file removals go out through the
 * air actions with the block's id.
 */
import type { AirBlock } from '@velto/shared/air/spec';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { Paperclip, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { Button } from '../../ui/button.tsx';
import { useAirActions, type NodeKind } from '../air-context.ts';
import { CONTROL_MARKS } from './control-marks.ts';

/** Below a reply: that it waits its turn, failed, or was never given. */
export function BlockRunState({ block, kind }: { block: AirBlock; kind: NodeKind }) {
  const { t } = useTranslation();
  const air = useAirActions();
  // No prompt is passed along, unlike when a block is sent from its composer. The click does not
  // wait for the run.
  const run = () => void air.runBlock(block.id);
  if (block.status === 'queued') return <p className="text-faint text-sm">{t('air.node.queued')}</p>;
  if (block.status === 'error') {
    // A block that failed without an error text of its own gets the general message instead.
    return (
      <div
        role="alert"
        className="bg-destructive/6 ring-destructive/20 flex items-center gap-3 rounded-lg p-3 ring-1 ring-inset"
      >
        <p className="text-destructive-ink line-clamp-6 flex-1 wrap-anywhere">
          {block.error ? translateEngineText(block.error, block.said) : t('air.toastRunFailed')}
        </p>
        <Button {...CONTROL_MARKS} size="sm" variant="outline" onClick={run}>
          {t('common.retry')}
        </Button>
      </div>
    );
  }
  // An idle block that has a time of running was started once and did not finish, which is what
  // tells a stopped run from one that never began.
  const wasStopped = block.ranAt !== undefined;
  // Idle with ranAt set gives a chat the retry button and the notice, and a block the notice
  // alone. Idle without ranAt gives a chat the run button and a block nothing.
  if (block.status !== 'idle' || (kind === 'block' && !wasStopped)) return null;
  return (
    <div className="text-faint flex items-center gap-3 text-sm">
      {kind === 'chat' && (
        <Button {...CONTROL_MARKS} size="sm" variant="outline" className="text-foreground" onClick={run}>
          {t(wasStopped ? 'common.retry' : 'air.node.run')}
        </Button>
      )}
      {wasStopped && t('engine.notice.interrupted')}
    </div>
  );
}

export function BlockFiles({ block, isRemovable }: { block: AirBlock; isRemovable?: boolean }) {
  const { t } = useTranslation();
  const { onOpenFile } = useAppShellContext();
  const air = useAirActions();
  const { id, files } = block;
  // Covers both a missing list and an empty one, so no empty list element is left to take up
  // space.
  if (!files?.length) return null;
  // The path serves as key and as what removal compares, so each may stand in the list once. Only
  // its last part is shown, split at either kind of slash: both docs/a.txt and docs\a.txt read as
  // a.txt.
  return (
    <ul {...CONTROL_MARKS} className="flex flex-wrap gap-1.5">
      {files.map((path) => (
        <li key={path} className="bg-fill-2 flex h-6 max-w-full items-center gap-1 rounded-md px-2 text-sm">
          <Paperclip className="text-faint size-3 shrink-0" />
          <button type="button" className="truncate hover:underline" onClick={() => onOpenFile(path)}>
            {path.split(/[\\/]/).at(-1)}
          </button>
          {isRemovable && (
            <button
              type="button"
              aria-label={t('air.node.removeFile')}
              onClick={() => air.updateBlock(id, { files: files.filter((other) => other !== path) })}
            >
              <X className="text-faint size-3" />
            </button>
          )}
        </li>
      ))}
    </ul>
  );
}
