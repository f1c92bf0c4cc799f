/*
 * Shows the connectors or skills a workspace has, above a catalog from which more can be added. A
 * click on an installed item opens its entity page, and a click on a catalog entry opens its
 * details; both take the place of the browser through one piece of state. Adding an entry from its
 * details leads back to the browser, which has stayed mounted but hidden meanwhile.
 */
import type { AirMade } from '@velto/shared/air/spec';
import { useAtomValue } from 'jotai';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { skillsAtom, sourcesAtom } from '../../../../atoms/entities/workspace-entities.ts';
import { useActiveWorkspace, useAppShellContext } from '../../../../context/AppShellContext.tsx';
import { AddEntryDialog } from '../../../catalog/AddEntryDialog.tsx';
import { entryKey, type AnyCatalogEntry } from '../../../catalog/catalog-entries.ts';
import { CatalogBrowser } from '../../../catalog/CatalogBrowser.tsx';
import { CatalogEntryDetails } from '../../../catalog/CatalogEntryDetails.tsx';
import { CatalogAddCustomCard } from '../../../catalog/CatalogGridCard.tsx';
import { useCatalogAdd } from '../../../catalog/use-catalog-add.ts';
import { EditPopover, getEditConfig } from '../../../edit-popover/EditPopover.tsx';
import { SkillAvatar } from '../../../entities/avatars/SkillAvatar.tsx';
import { SourceAvatar } from '../../../entities/avatars/SourceAvatar.tsx';
import { Button } from '../../../ui/button.tsx';
import { AirFinderPanel } from '../../surface/AirFinderPanel.tsx';
import { EntityPage } from './AirEntity.tsx';

/**
 * The single source for what differs between the two panels. `Panel` is derived from its keys, so
 * a third entry would be accepted as a panel at once, yet `useInstalled` treats everything other
 * than connectors as skills.
 */
const PANELS = {
  connectors: { domain: 'tools', titleKey: 'air.palette.connectors', custom: 'add-source' },
  skills: { domain: 'skills', titleKey: 'air.palette.skills', custom: 'add-skill' },
} as const;

type Panel = keyof typeof PANELS;
type Installed = AirMade & { icon: ReactNode };

/**
 * Brings sources and skills into one shape, so that the list and the entity page need not tell
 * them apart. A source keeps its slug and name in its config, a skill keeps its name in its
 * metadata.
 */
function useInstalled(panel: Panel): Installed[] {
  const { activeWorkspaceId } = useAppShellContext();
  // Both atoms are read whichever panel is open, since hooks must not be called conditionally.
  const sources = useAtomValue(sourcesAtom);
  const skills = useAtomValue(skillsAtom);
  if (panel === 'connectors') {
    return sources.map((source) => {
      const { slug, name } = source.config;
      return { kind: 'source', slug, name, icon: <SourceAvatar source={source} size="sm" /> };
    });
  }
  return skills.map((skill) => {
    const icon = <SkillAvatar skill={skill} size="sm" workspaceId={activeWorkspaceId} />;
    return { kind: 'skill', slug: skill.slug, name: skill.metadata.name, icon };
  });
}

/**
 * The slug is enough as a key because one list holds a single kind. It also serves as the label
 * when an item has no name.
 */
function InstalledItems({ items, onOpen }: { items: Installed[]; onOpen: (item: AirMade) => void }) {
  const { t } = useTranslation();
  // Without items the heading goes too, and the catalog grid follows directly.
  if (items.length === 0) return null;
  return (
    <section className="mb-4">
      <h3 className="text-faint mb-2 text-sm font-medium">{t('air.catalog.installed')}</h3>
      <div className="flex flex-wrap gap-1.5">
        {items.map((item) => (
          <Button key={item.slug} variant="outline" size="sm" className="max-w-60 px-2" onClick={() => onOpen(item)}>
            {item.icon}
            <span className="truncate">{item.name || item.slug}</span>
          </Button>
        ))}
      </div>
    </section>
  );
}

/**
 * Adding takes two steps: the button in the details only opens the dialog, and the dialog calls
 * `add` with what was typed.
 */
function EntryDetails({ panel, entry, onAdded }: { panel: Panel; entry: AnyCatalogEntry; onAdded: () => void }) {
  const { domain } = PANELS[panel];
  const { existingKeys, onAdd } = useCatalogAdd(domain);
  const [isAdding, setAdding] = useState(false);
  // Takes the parameters of `onAdd` as they are and hands its result back to the dialog. Only a
  // success calls `onAdded`, which clears the details and so unmounts this component with its
  // dialog; after a refusal both stay open.
  const add: typeof onAdd = async (...typed) => {
    const isAdded = await onAdd(...typed);
    if (isAdded) onAdded();
    return isAdded;
  };
  return (
    <div className="p-4">
      <CatalogEntryDetails
        domain={domain}
        entry={entry}
        added={existingKeys.has(entryKey(entry))}
        onAdd={() => setAdding(true)}
      />
      {isAdding && <AddEntryDialog domain={domain} entry={entry} onAdd={add} onClose={() => setAdding(false)} />}
    </div>
  );
}

/** What the workspace has of connectors or skills, and the catalog of more. */
export function AirCatalogPanel({ panel, onClose }: { panel: Panel; onClose: () => void }) {
  const { t } = useTranslation();
  const { domain, titleKey, custom } = PANELS[panel];
  const workspace = useActiveWorkspace();
  // The length of this list is also the count beside the panel's title.
  const installed = useInstalled(panel);
  const adding = useCatalogAdd(domain);
  // Undefined means the browser is showing. The callers below set either `item` or `entry`, each
  // time as a new object, so the two never show together. The back button exists only while this
  // is set, and `fit` applies to catalog entries alone.
  const [details, setDetails] = useState<{ item?: AirMade; entry?: AnyCatalogEntry }>();
  const back = () => setDetails(undefined);
  return (
    <AirFinderPanel
      hideSearch
      title={t(titleKey)}
      count={installed.length}
      storageKey={panel}
      width={720}
      height={620}
      fit={Boolean(details?.entry)}
      onBack={details && back}
      onClose={onClose}
    >
      {details?.item && <EntityPage entity={details.item} />}
      {details?.entry && <EntryDetails panel={panel} entry={details.entry} onAdded={back} />}
      {/* Stays mounted, so that the way back finds search and place as they were. */}
      <div hidden={Boolean(details)} className="min-h-0 flex-1">
        <CatalogBrowser
          {...adding}
          compact
          hideHeader
          domain={domain}
          allowMultiple={domain === 'tools'}
          beforeGrid={<InstalledItems items={installed} onOpen={(item) => setDetails({ item })} />}
          addCustomSlot={
            <EditPopover trigger={<CatalogAddCustomCard />} align="start" {...getEditConfig(custom, workspace ?? '')} />
          }
          onOpenDetails={(entry) => setDetails({ entry })}
        />
      </div>
    </AirFinderPanel>
  );
}
