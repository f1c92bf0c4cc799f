/*
 * Shows one file in a sheet and lets the user step through the list it came from, by button or
 * arrow key. It keeps no record of the current file: steps and closing are reported through
 * `onChange`, and the caller passes the new path back in. The viewer's code is loaded when a sheet
 * is first drawn.
 */
import { fileNameOf, IconButton } from '@velto/ui';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { lazy, Suspense, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { displayName } from '../../lib/workspace-files.ts';
import { AirSheet } from '../ui/air-sheet.tsx';

/**
 * `lazy` expects a default export, so the named one is wrapped as such.
 */
const FileViewer = lazy(async () => ({ default: (await import('./FileViewer.tsx')).FileViewer }));

interface FilePreviewSheetProps {
  path: string;
  /** In the order in which they are drawn. */
  paths: readonly string[];
  /** Null closes. */
  onChange: (path: string | null) => void;
}

/** One file over its list, with steps to its neighbours. */
export function FilePreviewSheet({ path, paths, onChange }: FilePreviewSheetProps) {
  const { t } = useTranslation();
  const index = paths.indexOf(path);
  // Past either end the lookup gives undefined, which disables the button and the key: with three
  // paths at index 2, `paths[3]` doesn't exist.
  const [previous, next] = [paths[index - 1], paths[index + 1]];
  useEffect(() => {
    const step = ({ key, target, shiftKey, altKey }: KeyboardEvent) => {
      // In text fields and on tabs the arrow keys already have a use, so they are left alone
      // there.
      if (shiftKey || altKey || (target instanceof Element && target.closest('input, textarea, [role=tab]'))) return;
      if (key === 'ArrowLeft' && previous) onChange(previous);
      if (key === 'ArrowRight' && next) onChange(next);
    };
    // A dialog keeps arrow keys from bubbling.
    window.addEventListener('keydown', step, true);
    // The capture flag has to match the one used for adding, or the listener would stay.
    return () => window.removeEventListener('keydown', step, true);
  }, [previous, next, onChange]);
  const steps = (
    <>
      <IconButton
        icon={<ChevronLeft />}
        label={t('table.previous')}
        tooltip={false}
        disabled={!previous}
        onClick={() => onChange(previous!)}
      />
      {index >= 0 && (
        <span className="text-muted tabular text-sm whitespace-nowrap">{`${index + 1} / ${paths.length}`}</span>
      )}
      <IconButton
        icon={<ChevronRight />}
        label={t('table.next')}
        tooltip={false}
        disabled={!next}
        onClick={() => onChange(next!)}
      />
    </>
  );
  return (
    <AirSheet
      open
      title={displayName({ name: fileNameOf(path), origin: 'upload' })}
      headerActions={steps}
      bodyClassName="overflow-hidden"
      onClose={() => onChange(null)}
    >
      <Suspense>
        <FileViewer path={path} />
      </Suspense>
    </AirSheet>
  );
}
