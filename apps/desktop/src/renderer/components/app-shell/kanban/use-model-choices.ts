/*
 * Turns the configured connections into the model groups and defaults that the board's pickers
 * offer.
 */
import { DEFAULT_MODEL } from '@velto/shared/config/models';
import { useMemo } from 'react';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { buildModelCatalog, FALLBACK_MODEL_GROUPS } from '../../../lib/providers/model-catalog.ts';

/** The models on offer, starting with the one that a new chat would use. */
export function useModelChoices() {
  const { llmConnections, workspaceDefaultLlmConnection } = useAppShellContext();
  return useMemo(() => {
    const { groups, modelToConnection } = buildModelCatalog(llmConnections);
    // The workspace's own choice wins over the connection marked as default. If neither is found,
    // the first group is used.
    const usual =
      llmConnections.find(({ slug }) => slug === workspaceDefaultLlmConnection) ??
      llmConnections.find(({ isDefault }) => isDefault);
    const group = groups.find(({ connectionSlug }) => connectionSlug === usual?.slug) ?? groups[0];
    // A default model that the group doesn't offer gives way to the group's first, and with no
    // groups at all to DEFAULT_MODEL.
    const model = group?.models.find(({ id }) => id === usual?.defaultModel) ?? group?.models[0];
    return {
      groups: groups.length > 0 ? groups : FALLBACK_MODEL_GROUPS,
      modelToConnection,
      defaultModel: model?.id ?? DEFAULT_MODEL,
      defaultConnection: group?.connectionSlug,
    };
  }, [llmConnections, workspaceDefaultLlmConnection]);
}
