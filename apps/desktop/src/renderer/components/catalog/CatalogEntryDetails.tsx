/*
 * Draws the panel that tells the user about one catalog entry: icon, name, category, tagline, a
 * list of facts, a link to its docs and, for a skill with content, the instructions themselves.
 * The facts are worked out on each render by `factsOf`, which needs the remote host because a
 * connector's program may run there. The panel keeps no state and adds nothing itself: the pill
 * calls `onAdd`, and the docs link goes through the app shell.
 */
import type { CatalogDomain } from '@velto/shared/catalog/types';
import { ExternalLink, Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useRemoteHost } from '../../hooks/desktop/use-transport-connection-state.ts';
import { Info_Markdown, Info_Section } from '../info/index.ts';
import { Button } from '../ui/button.tsx';
import {
  asTool,
  categoryName,
  taglineOf,
  connectionFacts,
  stripLeadingTitle,
  type AnyCatalogEntry,
} from './catalog-entries.ts';
import { ADD_PILL, CATEGORY } from './CatalogGridCard.tsx';
import { EntryIcon } from './EntryIcon.tsx';

interface CatalogEntryDetailsProps {
  domain: CatalogDomain;
  entry: AnyCatalogEntry;
  /**
   * Changes only the pill's text, to the one for adding another; the pill stays enabled, so an
   * entry can be added again.
   */
  added: boolean;
  onAdd: () => void;
}

/**
 * A connector's facts are sentences, while an automation has its bare trigger as the single fact.
 * The cron text goes before the event name: cron `0 9 * * 1` with event `SchedulerTick` gives `['0
 * 9 * * 1']`.
 */
function factsOf(domain: CatalogDomain, entry: AnyCatalogEntry, server: string | undefined): string[] {
  const tool = asTool(domain, entry);
  if (tool) return connectionFacts(tool, server);
  // Gives `false` for an entry without a matcher and `undefined` for one with neither cron nor
  // event; the `typeof` check below turns both into an empty list, which hides the list in the
  // panel.
  const trigger = 'matcher' in entry && (entry.matcher.cron ?? entry.event);
  return typeof trigger === 'string' ? [trigger] : [];
}

/** What an entry is, before it is added. */
export function CatalogEntryDetails({ domain, entry, added, onAdd }: CatalogEntryDetailsProps) {
  const { t } = useTranslation();
  const { onOpenUrl } = useAppShellContext();
  const { name, category, docsUrl } = entry;
  const facts = factsOf(domain, entry, useRemoteHost());
  return (
    <div className="flex flex-col gap-5">
      <div className="border-line flex flex-col gap-3 rounded-lg border p-4">
        <div className="flex items-center gap-3">
          <EntryIcon domain={domain} entry={entry} size="lg" />
          <div className="min-w-0 flex-1">
            <h3 className="text-md truncate font-semibold">{name}</h3>
            <span className={CATEGORY}>{categoryName(category)}</span>
          </div>
          <button type="button" className={ADD_PILL} onClick={onAdd}>
            <Plus />
            {t(added ? 'catalog.details.addAnother' : 'catalog.add')}
          </button>
        </div>
        <p className="text-muted">{taglineOf(entry)}</p>
        {facts.length > 0 && (
          <ul className="border-line list-inside list-disc border-t pt-3 wrap-anywhere">
            {facts.map((fact) => (
              <li key={fact}>{fact}</li>
            ))}
          </ul>
        )}
        {docsUrl && (
          <Button variant="outline" size="sm" className="self-start" onClick={() => onOpenUrl(docsUrl)}>
            <ExternalLink />
            {t('common.learnMore')}
          </Button>
        )}
      </div>
      {'skill' in entry && entry.content && (
        <Info_Section title={t('skillInfo.instructions')}>
          <Info_Markdown fullscreen fullscreenTitle={name}>
            {stripLeadingTitle(entry.content, name)}
          </Info_Markdown>
        </Info_Section>
      )}
    </div>
  );
}
