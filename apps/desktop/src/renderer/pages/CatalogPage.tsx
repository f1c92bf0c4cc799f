/*
 * Shows the catalog for the domain that the navigator names, with a card for adding something of
 * one's own where the domain has an edit kind. The domain picks both the adding behaviour and that
 * card.
 */
import type { CatalogDomain } from '@velto/shared/catalog/types';
import { CatalogBrowser } from '../components/catalog/CatalogBrowser.tsx';
import { CatalogAddCustomCard } from '../components/catalog/CatalogGridCard.tsx';
import { useCatalogAdd } from '../components/catalog/use-catalog-add.ts';
import { EditPopover, getEditConfig, type EditKind } from '../components/edit-popover/EditPopover.tsx';
import { useActiveWorkspace, useAppShellContext } from '../context/AppShellContext.tsx';
import type { PageProps } from '../lib/navigation/page-id.ts';

/**
 * Flows have no entry, so their catalog gets no card for a custom one.
 */
const CUSTOM_KINDS: Partial<Record<CatalogDomain, EditKind>> = {
  tools: 'add-source',
  skills: 'add-skill',
  automations: 'automation-config',
};

export function CatalogPage({ navigator }: PageProps<'catalog'>) {
  // Any other navigator falls back to tools, the one domain that allows multiple additions.
  const domain = navigator === 'skills' || navigator === 'automations' || navigator === 'flows' ? navigator : 'tools';
  const { isCompactMode } = useAppShellContext();
  const workspace = useActiveWorkspace();
  const kind = CUSTOM_KINDS[domain];
  // Stays undefined until there is a workspace, which the edit configuration needs.
  const custom = kind && workspace && (
    <EditPopover trigger={<CatalogAddCustomCard />} align="start" {...getEditConfig(kind, workspace)} />
  );
  return (
    <CatalogBrowser
      {...useCatalogAdd(domain)}
      domain={domain}
      allowMultiple={domain === 'tools'}
      compact={isCompactMode}
      addCustomSlot={custom}
    />
  );
}
