/*
 * Lays out a panel page as a header above one body that is a spinner, a failure, an empty notice
 * or the content. The page sorts its children: header elements are picked out by their type and
 * the remainder goes to the body. The scrolling column is a part of its own, which the caller
 * places among the children.
 */
import { CHAT_LAYOUT, cn } from '@velto/ui';
import { cutName } from '@velto/shared/utils/read-name';
import { CircleAlert } from 'lucide-react';
import { Children, isValidElement, useRef, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { usePanel } from '../../context/PanelContext.tsx';
import { useScrollPlace } from '../../lib/navigation/use-scroll-place.ts';
import { PanelHeader, type PanelHeaderProps } from '../panel/PanelHeader.tsx';
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '../ui/display/empty.tsx';
import { LoadingIndicator } from '../ui/display/loading-indicator.tsx';
import { ScrollArea } from '../ui/display/scroll-area.tsx';

export interface Info_PageProps {
  children: ReactNode;
  loading?: boolean;
  error?: string;
  empty?: string;
  className?: string;
}

interface PageColumnProps {
  children: ReactNode;
  className?: string;
  /** Names a page without controls: the keyboard reaches it as a whole, to scroll it. */
  textLabel?: string;
}

/** Fades at both ends, so that it can scroll over a picture. */
export function PageColumn({ children, className, textLabel }: PageColumnProps) {
  const viewport = useRef<HTMLDivElement>(null);
  // The ref is shared: the scroll area fills it with its viewport, and the hook works on that
  // element for the panel's current route.
  useScrollPlace(viewport, usePanel().route);
  return (
    <ScrollArea
      viewportRef={viewport}
      {...(textLabel && { role: 'group', 'aria-label': textLabel, tabIndex: 0 })}
      className="flex-1 scroll-py-8 mask-y-from-[calc(100%-24px)] -outline-offset-2 [scrollbar-gutter:stable_both-edges]"
    >
      <div className={cn('mx-auto flex flex-col gap-6 px-5 py-7 @max-md/panel:px-3', CHAT_LAYOUT.maxWidth, className)}>
        {children}
      </div>
    </ScrollArea>
  );
}

/**
 * Also usable apart from the page: `children` come below the message, as room for something like a
 * retry button.
 */
export function PageFailure({ error, children }: { error: string; children?: ReactNode }) {
  const { t } = useTranslation();
  return (
    <Empty role="alert">
      <EmptyHeader>
        <EmptyMedia variant="icon" className="text-destructive">
          <CircleAlert />
        </EmptyMedia>
        <EmptyTitle>{t('common.errorLoadingContent')}</EmptyTitle>
        <EmptyDescription>{error}</EmptyDescription>
      </EmptyHeader>
      {children}
    </Empty>
  );
}

/**
 * A component of its own, although it only passes its props on, because `isHeader` compares types:
 * a bare `PanelHeader` among the children would stay in the body.
 */
const Header = (props: PanelHeaderProps) => <PanelHeader {...props} />;

interface HeroProps {
  avatar: ReactNode;
  title?: string;
  tagline?: string | null;
  className?: string;
}

function Hero({ avatar, title, tagline, className }: HeroProps) {
  return (
    <div className={cn('flex items-center gap-3', className)}>
      <div className="ring-line-strong size-8 shrink-0 overflow-hidden rounded-sm ring-1">{avatar}</div>
      <div className="min-w-0">
        {title && <h2 className="text-md font-semibold wrap-anywhere">{title}</h2>}
        {tagline && <p className="text-muted truncate">{cutName(tagline)}</p>}
      </div>
    </div>
  );
}

const isHeader = (child: ReactNode) => isValidElement(child) && child.type === Header;

/**
 * The first state that applies wins: while `loading` is set, an `error` or `empty` text passed
 * with it stays hidden, and the children are drawn only when all three are unset.
 */
function Body({ loading, error, empty, children }: Info_PageProps) {
  if (loading) return <LoadingIndicator className="flex-1" />;
  if (error) return <PageFailure error={error} />;
  return empty ? <Empty className="text-muted">{empty}</Empty> : children;
}

/** The header stays in every state, so that its menu can be used while the content is missing. */
function Page({ children, className, ...state }: Info_PageProps) {
  // `toArray` flattens arrays and gives each element a key, which the filtered list below needs.
  // With several headers the last one is drawn and the others vanish, as the filter takes out all
  // of them.
  const parts = Children.toArray(children);
  return (
    <div className={cn('flex h-full min-h-0 flex-col', className)}>
      {parts.findLast(isHeader)}
      <Body {...state}>{parts.filter((part) => !isHeader(part))}</Body>
    </div>
  );
}

export const Info_Page = Object.assign(Page, { Header, Hero, Content: PageColumn });
