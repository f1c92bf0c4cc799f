import { describeFailure } from '@velto/shared/i18n/engine-text';
import { Suspense, useEffect, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { DrawGuard } from '../../foreign/DrawGuard.tsx';
import { Spinner } from '../../widgets/Spinner.tsx';

const NOTICE = 'flex h-full min-h-28 flex-col items-center justify-center gap-1.5 p-6 text-center';

export function LoadingNotice() {
  const { t } = useTranslation();
  return (
    <div role="status" className={`${NOTICE} text-faint`}>
      <Spinner />
      {t('fileViewer.loadingContent')}
    </div>
  );
}

export function FailureNotice({ reason }: { reason?: string }) {
  const { t } = useTranslation();
  return (
    <div role="alert" className={`${NOTICE} text-destructive-ink`}>
      <span className="font-medium">{t('fileViewer.errorLoading')}</span>
      <span className="text-sm [overflow-wrap:anywhere]">{reason}</span>
    </div>
  );
}

/** Around a viewer whose code is still to be loaded, and which a strange file may bring down. */
export function ViewerBoundary({ children }: { children: ReactNode }) {
  return (
    <DrawGuard text="" fallback={<FailureNotice />}>
      <Suspense fallback={<LoadingNotice />}>{children}</Suspense>
    </DrawGuard>
  );
}

interface LoadedProps<Source, Value> {
  from: Source;
  /** Must stay the same function. Absent where the surface can't read files. */
  load: ((source: Source) => Promise<Value>) | undefined;
  children: (value: Value) => ReactNode;
}

type Outcome<Source, Value> = { from: Source } & ({ value: Value } | { failure: unknown });

/** Waits for a file or for what is made of it. Only the answer for the present source is ever shown. */
export function Loaded<Source, Value>({ from, load, children }: LoadedProps<Source, Value>) {
  const [outcome, setOutcome] = useState<Outcome<Source, Value>>();
  useEffect(() => {
    let isCurrent = true;
    load?.(from).then(
      (value) => isCurrent && setOutcome({ from, value }),
      (failure: unknown) => isCurrent && setOutcome({ from, failure }),
    );
    return () => {
      isCurrent = false;
    };
  }, [from, load]);
  if (!load) return <FailureNotice />;
  if (!outcome || outcome.from !== from) return <LoadingNotice />;
  if ('failure' in outcome) return <FailureNotice reason={describeFailure(outcome.failure)} />;
  return <ViewerBoundary>{children(outcome.value)}</ViewerBoundary>;
}
