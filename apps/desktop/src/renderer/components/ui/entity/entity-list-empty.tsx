/*
 * Draws what stands in place of an empty list: an icon and a title, then a description and buttons
 * where there are some. A button that opens the documentation comes before the caller's own.
 */
import { DOCS_LINKS_ENABLED, getDocUrl, type DocFeature } from '@velto/shared/docs/links';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { Button } from '../button.tsx';
import { Empty, EmptyContent, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '../display/empty.tsx';

interface EntityListEmptyScreenProps {
  icon: ReactNode;
  title: string;
  description?: string;
  /** The topic of the documentation that tells more. */
  docKey?: DocFeature;
  /** Buttons. */
  children?: ReactNode;
  className?: string;
}

function LearnMoreButton({ topic }: { topic: DocFeature }) {
  const { t } = useTranslation();
  // A failed opening goes to the error reporter; without the `catch` it would be an unhandled
  // rejection, since the click does not wait for the promise.
  const open = () => void desktopApi().openUrl(getDocUrl(topic)).catch(reportError);
  return (
    <Button variant="ghost" size="sm" onClick={open}>
      {t('common.learnMore')}
    </Button>
  );
}

export function EntityListEmptyScreen(props: EntityListEmptyScreenProps) {
  const { icon, title, description, docKey, children, className } = props;
  // Falsy when links are switched off or no topic is given. The check below then leaves out the
  // whole content block, unless there are children.
  const learnMore = DOCS_LINKS_ENABLED && docKey && <LearnMoreButton topic={docKey} />;
  return (
    <Empty className={className}>
      <EmptyHeader>
        <EmptyMedia variant="icon">{icon}</EmptyMedia>
        <EmptyTitle>{title}</EmptyTitle>
        {description && <EmptyDescription>{description}</EmptyDescription>}
      </EmptyHeader>
      {(learnMore || children) && (
        <EmptyContent>
          {learnMore}
          {children}
        </EmptyContent>
      )}
    </Empty>
  );
}
