/*
 * Turns the connections and defaults of the app shell into the model groups to offer, a default
 * model with its connection, and a lookup for the model of a given chat. The result is memoised on
 * those three inputs.
 */
import { DEFAULT_MODEL } from '@velto/shared/config/models';
import { useMemo } from 'react';
import type { SessionMeta } from '../atoms/sessions/session-meta.ts';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { buildModelCatalog, FALLBACK_MODEL_GROUPS } from '../lib/providers/model-catalog.ts';

/** The models on offer, starting with the one that a new chat would use. */
export function useModelChoices() {
  const { llmConnections, workspaceDefaultLlmConnection, workspaceDefaultModel } = useAppShellContext();
  return useMemo(() => {
    const { groups, modelToConnection } = buildModelCatalog(llmConnections);
    const usual = llmConnections.find(({ slug }) => slug === workspaceDefaultLlmConnection);
    // Without a group for the usual connection the first group is used; without groups this is
    // undefined, and so is `defaultConnection`.
    const group = groups.find(({ connectionSlug }) => connectionSlug === usual?.slug) ?? groups[0];
    const find = (wanted?: string) => group?.models.find(({ id }) => id === wanted);
    // A wanted model counts if this group offers it. With qwen and phi on offer, a workspace model
    // 'llama' falls through to the connection's default, then to the first model.
    const model = find(workspaceDefaultModel) ?? find(usual?.defaultModel) ?? group?.models[0];
    const defaultModel = model?.id ?? DEFAULT_MODEL;
    return {
      groups: groups.length > 0 ? groups : FALLBACK_MODEL_GROUPS,
      modelToConnection,
      defaultModel,
      defaultConnection: group?.connectionSlug,
      /** A chat whose user chose none runs on the default of its connection. */
      modelOf: (session: Pick<SessionMeta, 'model' | 'llmConnection'>): string =>
        session.model ??
        (llmConnections.find(({ slug }) => slug === session.llmConnection) ?? usual)?.defaultModel ??
        defaultModel,
    };
  }, [llmConnections, workspaceDefaultLlmConnection, workspaceDefaultModel]);
}
