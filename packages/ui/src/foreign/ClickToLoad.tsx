import { CloudDownload } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { escapeToLine } from './hidden-text.ts';
import { remoteHostOf } from './remote-host.ts';

interface ClickToLoadProps {
  /** What the children load. */
  address: string;
  /** What it is said to be. */
  label?: string;
  children: ReactNode;
}

/** An address can carry data away just by being loaded, so what lies on another machine waits for a click. */
export function ClickToLoad({ address, label, children }: ClickToLoadProps) {
  const { t } = useTranslation();
  // The address and not a flag: a text that is still being written may put another one here.
  const [allowed, setAllowed] = useState<string>();
  const host = remoteHostOf(address);
  if (!host || allowed === address) return children;
  return (
    <button
      type="button"
      title={escapeToLine(address)}
      className="bg-fill-1 hover:bg-fill-2 ring-line inline-flex max-w-full items-center gap-2 rounded-md px-2.5 py-1 text-left align-middle text-base ring-1 ring-inset"
      onClick={(event) => {
        // The button may stand inside a link, which this click is not meant for.
        event.preventDefault();
        event.stopPropagation();
        setAllowed(address);
      }}
    >
      <CloudDownload className="text-faint size-4 shrink-0" strokeWidth={1.75} />
      <span className="[overflow-wrap:anywhere]">{t('foreign.loadFrom', { host })}</span>
      {label && <span className="text-faint max-w-48 min-w-0 truncate">{escapeToLine(label)}</span>}
    </button>
  );
}
