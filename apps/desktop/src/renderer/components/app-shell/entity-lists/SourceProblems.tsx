import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi, type DesktopApi } from '../../../lib/desktop-api.ts';
import { ProblemsNotice } from './ProblemsNotice.tsx';

type Problems = Awaited<ReturnType<DesktopApi['getSourceProblems']>>;

function useSourceProblems(workspaceId: string): Problems {
  const [problems, setProblems] = useState<Problems>([]);
  useEffect(() => {
    let latest = 0;
    async function read() {
      const mine = ++latest;
      // The list below tells of a workspace that can't be read.
      const found = await desktopApi()
        .getSourceProblems(workspaceId)
        .catch(() => []);
      if (mine === latest) setProblems(found);
    }
    void read();
    const unsubscribe = desktopApi().onSourcesChanged(() => void read());
    return () => {
      latest++;
      unsubscribe();
    };
  }, [workspaceId]);
  return problems;
}

/** Says what is wrong with the files of sources, which would otherwise just be missing or not work. */
export function SourceProblems({ workspaceId }: { workspaceId: string }) {
  const { t } = useTranslation();
  const problems = useSourceProblems(workspaceId);
  return <ProblemsNotice title={t('sourcesList.faultySettings')} problems={problems} />;
}
