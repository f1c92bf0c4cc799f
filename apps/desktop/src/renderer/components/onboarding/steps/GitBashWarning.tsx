/*
 * Asks the user to install Git or to point to an existing copy. The first card opens the download
 * page, the second offers a new check or a file dialog, and a picked path opens a small form in
 * which it can be corrected before it is used. Checking and storing are left to the callbacks. The
 * only state kept here is the path being edited.
 */
import type { GitBashStatus } from '@velto/shared/protocol/host';
import { cn } from '@velto/ui';
import { Download, FolderOpen, RefreshCw } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { Button } from '../../ui/button.tsx';
import { ErrorText, VERBATIM } from '../../ui/field.tsx';
import { Input } from '../../ui/input.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { BackButton, StepFormLayout } from '../../ui/step-form.tsx';

const DOWNLOAD_PAGE = 'https://git-scm.com/downloads/win';

interface GitBashWarningProps {
  status: GitBashStatus;
  isRechecking?: boolean;
  errorMessage?: string;
  /**
   * Answers null if nothing was picked. It should not reject, because the click handler that calls
   * it has no catch.
   */
  onBrowse: () => Promise<string | null>;
  onUsePath: (path: string) => void;
  onRecheck: () => void;
  onBack: () => void;
  onClearError?: () => void;
}

const Card = ({ title, text, children }: { title: string; text: string; children: ReactNode }) => (
  <section className="bg-paper ring-line flex flex-col gap-2 rounded-lg p-4 ring-1 ring-inset">
    <h2 className="font-semibold">{title}</h2>
    <p className="text-muted">{text}</p>
    {children}
  </section>
);

function InstalledGit({ isRechecking, errorMessage, ...props }: GitBashWarningProps) {
  const { t } = useTranslation();
  // Undefined means that no path has been picked yet and shows the two buttons. An empty string is
  // different: a user who clears the field stays in the form, with the submit button disabled.
  const [path, setPath] = useState<string>();
  if (path === undefined) {
    return (
      <div className="flex flex-wrap gap-2 *:flex-1">
        <Button variant="outline" disabled={isRechecking} onClick={props.onRecheck}>
          <RefreshCw className={cn(isRechecking && 'animate-spin')} />
          {t(isRechecking ? 'common.checking' : 'onboarding.gitBash.recheck')}
        </Button>
        <Button variant="outline" onClick={() => void props.onBrowse().then((picked) => picked && setPath(picked))}>
          <FolderOpen />
          {t('common.browse')}
        </Button>
      </div>
    );
  }
  const submit = (event: React.FormEvent) => {
    // Keeps the browser from submitting the form itself, which would reload the page and lose the
    // wizard's state.
    event.preventDefault();
    // Spaces around a pasted path are dropped, matching the button, which is disabled for a path
    // of spaces only.
    props.onUsePath(path.trim());
  };
  return (
    <form className="contents" onSubmit={submit}>
      <Input
        {...VERBATIM}
        autoFocus
        aria-label={t('common.enterPath')}
        value={path}
        onChange={(event) => {
          setPath(event.target.value);
          // An error belongs to the path that was submitted, so it goes as soon as the text
          // changes.
          props.onClearError?.();
        }}
      />
      <Button disabled={!path.trim()}>{t('onboarding.gitBash.useThisPath')}</Button>
      <ErrorText>{errorMessage}</ErrorText>
    </form>
  );
}

/**
 * Going back stays possible in both forms of the second card, since the button belongs to the
 * surrounding layout.
 */
export function GitBashWarning(props: GitBashWarningProps) {
  const { t } = useTranslation();
  return (
    <StepFormLayout
      title={t('onboarding.gitBash.title')}
      description={t('onboarding.gitBash.description')}
      actions={<BackButton className="max-w-50" onClick={props.onBack} />}
    >
      <div className="flex flex-col gap-3">
        <Card title={t('onboarding.gitBash.installTitle')} text={t('onboarding.gitBash.installDesc')}>
          <Button autoFocus onClick={() => void desktopApi().openUrl(DOWNLOAD_PAGE).catch(showFailure)}>
            <Download />
            {t('onboarding.gitBash.download')}
          </Button>
        </Card>
        <Card title={t('onboarding.gitBash.alreadyInstalled')} text={t('onboarding.gitBash.customPath')}>
          <InstalledGit {...props} />
        </Card>
      </div>
    </StepFormLayout>
  );
}
