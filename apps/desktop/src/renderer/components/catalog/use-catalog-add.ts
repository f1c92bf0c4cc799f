/*
 * Gives the catalog of one domain what it needs from the active workspace: the keys of what is
 * there already and a function that adds an entry. `onAdd` hands the work to a `CatalogInstaller`,
 * then turns its outcome into a toast and a boolean, so callers need not catch an error from the
 * install.
 */
import type { CatalogDomain } from '@velto/shared/catalog/types';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { automationLists } from '../../atoms/entities/automations.ts';
import { flowLists } from '../../atoms/entities/flows.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useEntityList, useSkills, useSources } from '../../hooks/use-workspace-entities.ts';
import { toast } from '../ui/toaster.tsx';
import type { AnyCatalogEntry } from './catalog-entries.ts';
import { CatalogInstaller, type TypedValues } from './install.ts';
import { failWith } from '../ui/show-failure.ts';

export interface CatalogAdd {
  /**
   * Built to be compared with `entryKey`. It is a new set on each render, so its identity says
   * nothing about whether the contents changed.
   */
  existingKeys: ReadonlySet<string>;
  /** Answers whether all went well; a toast has told the user either way. Tries of one dialog share its id. */
  onAdd: (entry: AnyCatalogEntry, name: string, values: TypedValues, dialogId?: string) => Promise<boolean>;
}

export function useCatalogAdd(domain: CatalogDomain): CatalogAdd {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const { skills } = useSkills(activeWorkspaceId);
  const { sources } = useSources(activeWorkspaceId);
  // Hooks cannot be skipped, so a list that the domain does not need gets `null` in place of the
  // workspace.
  const [flows] = useEntityList(flowLists, domain === 'flows' ? activeWorkspaceId : null);
  const [automations] = useEntityList(automationLists, domain === 'automations' ? activeWorkspaceId : null);
  // Kept across renders because the installer remembers unfinished connectors; a new one for each
  // render would make a retry create a second. Another workspace gets its own.
  const installer = useMemo(() => new CatalogInstaller(activeWorkspaceId), [activeWorkspaceId]);
  // A connector counts by slug and by provider: one with slug `vault-2` and provider `vault` still
  // marks the entry `vault` as present. Automations go by lower-case name, as in `entryKey`.
  const keys: Record<CatalogDomain, string[]> = {
    flows: flows.map(({ slug }) => slug),
    automations: automations.map(({ name }) => name.toLowerCase()),
    skills: skills.map(({ slug }) => slug),
    tools: sources.flatMap(({ config }) => [config.slug, config.provider ?? config.slug]),
  };
  const onAdd: CatalogAdd['onAdd'] = async (entry, typedName, values, dialogId) => {
    // A name of blanks only falls back to the entry's own.
    const name = typedName.trim() || entry.name;
    try {
      await installer.install(entry, name, values, dialogId);
      toast.success(t('catalog.added', { name }));
      return true;
    } catch (error) {
      failWith(t('catalog.addFailed', { name }))(error);
      return false;
    }
  };
  return { existingKeys: new Set(keys[domain]), onAdd };
}
