import { Maximize2 } from 'lucide-react';
import { createContext, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../widgets/IconButton.tsx';

export interface BlockProps {
  code: string;
  language: string;
  /** For a text that is not what its language promises. */
  fallback: ReactNode;
}

/** A file that previews itself would never end. */
export const InPreviewedFileContext = createContext(false);

export function ExpandButton({ onClick, className }: { onClick: () => void; className?: string }) {
  const { t } = useTranslation();
  return <IconButton icon={<Maximize2 />} label={t('preview.expand')} className={className} onClick={onClick} />;
}

interface BlockFrameProps {
  title: string;
  actions: ReactNode;
  /** The block shows the words of its source, which is what a search counts. */
  isSearched?: boolean;
  children: ReactNode;
}

export function BlockFrame({ title, actions, isSearched, children }: BlockFrameProps) {
  return (
    <figure data-search-exclude={!isSearched} className="border-line bg-popover overflow-hidden rounded-md border">
      <figcaption
        data-search-exclude="true"
        className="border-line flex h-9 items-center gap-0.5 border-b pr-1 pl-3 select-none [&>button>svg]:size-3.5"
      >
        <span className="text-muted mr-auto min-w-12 truncate pr-2 text-base font-medium">{title}</span>
        {actions}
      </figcaption>
      {children}
    </figure>
  );
}
