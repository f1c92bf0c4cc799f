import { ForeignText } from '@velto/ui';
import { TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi, type DesktopApi } from '../../../lib/desktop-api.ts';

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
  if (problems.length === 0) return null;
  return (
    <section
      role="alert"
      className="bg-destructive/6 m-2 max-h-44 shrink-0 overflow-y-auto rounded-md px-3 py-2 text-sm"
    >
      <h3 className="text-destructive-ink flex items-center gap-1.5 font-medium">
        <TriangleAlert className="size-3.5 shrink-0" />
        {t('sourcesList.faultySettings')}
      </h3>
      {problems.map(({ file, path, message }, index) => (
        <p key={index} className="mt-1.5 [overflow-wrap:anywhere]">
          <ForeignText className="block font-medium">{file}</ForeignText>
          <ForeignText className="text-muted">{path ? `${path}: ${message}` : message}</ForeignText>
        </p>
      ))}
    </section>
  );
}
