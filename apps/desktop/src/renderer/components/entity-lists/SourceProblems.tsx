import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../hooks/use-answer.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { ProblemsNotice } from '../panel/ProblemsNotice.tsx';

/** Says what is wrong with the files of sources, which would otherwise just be missing or not work. */
export function SourceProblems({ workspaceId }: { workspaceId: string }) {
  const { t } = useTranslation();
  // The list below tells of a workspace that can't be read.
  const { value: problems = [], reload } = useAnswer(() => desktopApi().getSourceProblems(workspaceId));
  useEffect(() => desktopApi().onSourcesChanged(reload), [reload]);
  return <ProblemsNotice title={t('sourcesList.faultySettings')} problems={problems} />;
}
