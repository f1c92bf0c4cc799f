import { CountedScroll, escapeToLine, ForeignBlock, ForeignText } from '@velto/ui';
import { ShieldQuestion } from 'lucide-react';
import { createContext, useContext, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

/** The id of the card's title. With "-text" behind it, it is that of what is asked. */
export const RequestIdContext = createContext('');

interface RequestCardProps {
  title: string;
  /** An anchor for the guided tutorial. */
  tutorialAnchor?: string;
  children: ReactNode;
  /** Where the command would run, if that isn't the chat's folder. */
  folder?: string;
  command?: string;
  /** Stands in place of the command. */
  preview?: ReactNode;
  /** Never scrolls away. */
  actions: ReactNode;
}

/** The frame of a request that needs the user's consent. */
export function RequestCard({ title, tutorialAnchor, children, folder, command, preview, actions }: RequestCardProps) {
  const { t } = useTranslation();
  const id = useContext(RequestIdContext);
  return (
    <div data-tutorial={tutorialAnchor} className="bg-info/6 flex min-h-0 flex-col">
      <CountedScroll className="flex-1" contentClassName="pt-3.5 pr-1.5 pl-4">
        <h2 id={id} className="text-info-ink flex items-center gap-2 font-semibold">
          <ShieldQuestion className="size-4 shrink-0" strokeWidth={2} />
          {escapeToLine(title)}
        </h2>
        <div id={`${id}-text`} className="mt-1.5 [overflow-wrap:anywhere]">
          {children}
        </div>
        {folder && (
          <p className="text-muted">
            {t('permission.folder')}{' '}
            <ForeignText isCode className="text-foreground text-[12px]">
              {folder}
            </ForeignText>
          </p>
        )}
        {preview}
        {command && !preview && (
          <ForeignBlock isCode className="mt-2.5">
            {command}
          </ForeignBlock>
        )}
      </CountedScroll>
      <div className="no-hasty-clicks flex shrink-0 flex-wrap items-center gap-2 px-4 pt-3 pb-3.5">{actions}</div>
    </div>
  );
}
