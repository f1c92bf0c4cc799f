/*
 * Offers the earlier answers of a block in a menu and restores the one that is picked. The list is
 * read through the desktop API after mounting and again whenever ranAt changes, so a new run
 * refreshes it. Until a read brings at least one version, nothing is drawn.
 */
import type { AirBlock, AirBlockVersion } from '@velto/shared/air/spec';
import { i18n } from '@velto/shared/i18n/instance';
import { IconButton, PopupMenu, StyledDropdownMenuItem } from '@velto/ui';
import { History } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { reportError } from '../../../../lib/error-reporter.ts';
import { useAirActions } from '../../air-context.ts';
import { CONTROL_MARKS } from '../control-marks.ts';

const WHEN = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;
/**
 * A version without a time gives an empty string in the label. The language is read on each call,
 * so it follows a switch.
 */
const whenever = (at?: number): string => (at ? new Date(at).toLocaleString(i18n.language, WHEN) : '');

/** Nothing for a block that has answered only once. */
export function PastAnswers({ block: { id, ranAt }, className }: { block: AirBlock; className?: string }) {
  const { t } = useTranslation();
  const { workspaceId, canvasId, restoreVersion } = useAirActions();
  const [versions, setVersions] = useState<AirBlockVersion[]>([]);
  useEffect(() => {
    // A block that has never run has no history to read.
    if (ranAt === undefined) return undefined;
    // Guards against a late reply: if the block or ranAt changes first, the cleanup clears this
    // flag and the old read no longer overwrites the newer list.
    let isCurrent = true;
    desktopApi()
      .readAirBlockHistory(workspaceId, canvasId, id)
      .then((read) => isCurrent && setVersions(read), reportError);
    return () => {
      isCurrent = false;
    };
  }, [workspaceId, canvasId, id, ranAt]);
  if (versions.length === 0) return null;
  return (
    <PopupMenu
      trigger={<IconButton icon={<History />} label={t('air.artefact.pastAnswers')} className={className} />}
      align="end"
      {...CONTROL_MARKS}
    >
      {versions.map((version) => (
        <StyledDropdownMenuItem key={version.completedAt} onClick={() => void restoreVersion(id, version)}>
          {t('air.artefact.restore', { when: whenever(version.completedAt) })}
        </StyledDropdownMenuItem>
      ))}
    </PopupMenu>
  );
}
