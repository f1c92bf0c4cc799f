/*
 * Pieces that list panels share: the add and catalogue buttons, the screen for a list without rows
 * and the notice of files with errors. The caller owns the data and passes in the load state and
 * the callbacks; a callback left out removes its button. ListPlaceholder takes the props of
 * AddButton too, so one set can serve both.
 */
import type { ValidationIssue } from '@velto/shared/config/validation-result';
import type { DocFeature } from '@velto/shared/docs/links';
import { ForeignText, IconButton, Spinner } from '@velto/ui';
import { LayoutGrid, Plus, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { takeFirstClick } from '../../lib/take-first-click.ts';
import { Button } from '../ui/button.tsx';
import { EntityListEmptyScreen } from '../ui/entity/entity-list-empty.tsx';

interface AddProps {
  addLabel: string;
  onAdd?: () => void;
  onBrowseCatalog?: () => void;
}

export function AddButton({ addLabel, onAdd, onBrowseCatalog }: AddProps) {
  const { t } = useTranslation();
  // The capture handler runs before onClick, so takeFirstClick sees the click first. onAdd is
  // wrapped so that it is called without the event, which a function with an optional parameter
  // would take for its argument.
  return (
    <>
      {onBrowseCatalog && <IconButton icon={<LayoutGrid />} label={t('catalog.open')} onClick={onBrowseCatalog} />}
      {onAdd && <IconButton icon={<Plus />} label={addLabel} onClickCapture={takeFirstClick} onClick={() => onAdd()} />}
    </>
  );
}

interface ListPlaceholderProps extends AddProps {
  /**
   * What refresh returns is ignored; the outcome of a retry shows up as a new isLoading and error.
   */
  load: { isLoading: boolean; error?: string; refresh: () => unknown };
  icon: ReactNode;
  title: string;
  description: string;
  docKey?: DocFeature;
}

/** What a list without rows shows. One that could not be read never looks empty. */
export function ListPlaceholder({
  load,
  icon,
  title,
  description,
  docKey,
  addLabel,
  onAdd,
  onBrowseCatalog,
}: ListPlaceholderProps) {
  const { t } = useTranslation();
  // Loading is tested before error, so a retry shows the spinner even while the old error is still
  // set. The empty screen comes last, when neither holds.
  if (load.isLoading) return <Spinner className="text-faint m-auto" />;
  if (load.error) {
    return (
      <EntityListEmptyScreen icon={<TriangleAlert />} title={t('auth.somethingWentWrong')} description={load.error}>
        <Button variant="outline" size="sm" onClick={() => load.refresh()}>
          {t('common.retry')}
        </Button>
      </EntityListEmptyScreen>
    );
  }
  // The same two callbacks as in AddButton, here as buttons with text; with neither, only the icon
  // and the texts remain.
  return (
    <EntityListEmptyScreen icon={icon} title={title} description={description} docKey={docKey}>
      {onBrowseCatalog && (
        <Button variant="outline" size="sm" onClick={onBrowseCatalog}>
          {t('catalog.open')}
        </Button>
      )}
      {onAdd && (
        <Button variant="outline" size="sm" onClick={() => onAdd()}>
          {addLabel}
        </Button>
      )}
    </EntityListEmptyScreen>
  );
}

interface ProblemsNoticeProps {
  title: string;
  problems: readonly Pick<ValidationIssue, 'file' | 'path' | 'message'>[];
}

/** Above a list whose files have errors. */
export function ProblemsNotice({ title, problems }: ProblemsNoticeProps) {
  if (problems.length === 0) return null;
  // The box scrolls once it reaches its greatest height, so a long list of problems cannot push
  // the rows below out of the panel.
  return (
    <section
      role="alert"
      className="bg-destructive/6 m-2 max-h-44 shrink-0 overflow-y-auto rounded-md px-3 py-2 text-sm"
    >
      <h3 className="text-destructive-ink flex items-center gap-1.5 font-medium">
        <TriangleAlert className="size-3.5 shrink-0" />
        {title}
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
