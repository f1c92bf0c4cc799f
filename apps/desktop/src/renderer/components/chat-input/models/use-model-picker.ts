/*
 * Works out what a model picker shows for a chat and what its rows do when used. The chat's
 * connection is resolved first; from it follow the mode, the list of models and the current id,
 * and from these the rows. Each row carries its own callbacks, so a view needs no knowledge of
 * connections. A pick goes out through the props, while a change of image support is saved through
 * the desktop API and comes back as new connections from the app shell.
 */
import {
  connectionModelId,
  isCompatProvider,
  modelSupportsImages,
  setModelSupportsImages,
  type ConnectionModel,
  type LlmConnectionWithStatus as Connection,
} from '@velto/shared/config/llm/llm-connections';
import { ANTHROPIC_MODELS, getModelDisplayName } from '@velto/shared/config/models';
import { findOfferedModel } from '@velto/shared/config/models/models-bedrock';
import { useAtomValue } from 'jotai';
import { useTranslation } from 'react-i18next';
import { showConnectionIconsAtom } from '../../../atoms/appearance.ts';
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { modelsOf, namesWithin } from '../../../lib/providers/model-catalog.ts';
import { toast } from '../../ui/toaster.tsx';
import type { ModelProps } from '../composer/composer-props.ts';
import {
  derivePickerMode,
  groupConnectionsByProvider,
  modelLabel,
  stripPiPrefixForDisplay,
} from './model-picker-helpers.ts';
import { useChatConnection } from './use-chat-connection.ts';

/** Tells a custom endpoint's connection whether one of its models takes images. */
export function useModelVisionToggle() {
  const { t } = useTranslation();
  const shell = useOptionalAppShellContext();
  return async (connectionSlug: string, modelId: string, enabled: boolean): Promise<void> => {
    // A slug that is no longer among the shell's connections ends the call quietly, with nothing
    // saved.
    const listed = shell?.llmConnections.find(({ slug }) => slug === connectionSlug);
    if (!listed) return;
    const { slug, models } = setModelSupportsImages(listed, modelId, enabled);
    try {
      const { success, error } = await desktopApi().saveLlmConnection({ slug, models });
      if (!success) throw new Error(error);
      // Rows read their image support from the shell's connections, so the switch shows its new
      // state after this refresh and not before.
      await shell?.refreshLlmConnections();
    } catch (error) {
      console.error('The image support of a model was not saved:', error);
      toast.error(t('chat.modelPicker.toggleVisionFailed'));
    }
  };
}

export interface ModelRow {
  id: string;
  label: string;
  description?: string;
  provider?: string;
  isCurrent: boolean;
  /** Only custom endpoints have to be told. */
  vision?: { isOn: boolean; toggle: () => void };
  /** Absent where there is no choice. */
  pick?: () => void;
}

/**
 * Gives a custom endpoint's default model if the endpoint lists one model or none, and undefined
 * in all other cases. With no list and the default 'a' the result is 'a'; with two models listed
 * it is undefined, and the user's choice counts.
 */
const onlyModelOf = (connection?: Connection): string | undefined =>
  isCompatProvider(connection?.providerType) && (connection?.models?.length ?? 0) <= 1
    ? connection?.defaultModel
    : undefined;

/**
 * A listed object is shown by its name, or by its id when the name is empty; a listed string
 * stands for itself. The display name is looked up just for an id that is not in the list. The
 * prefix is stripped last, whichever source was used.
 */
function shownName(model: ConnectionModel | undefined, id: string): string {
  const name = typeof model === 'object' ? model.name || model.id : (model ?? getModelDisplayName(id));
  return stripPiPrefixForDisplay(name);
}

export type ModelPicker = ReturnType<typeof useModelPicker>;

/** What the model menu and the model drawer show, so that both decide and label alike. */
export function useModelPicker(props: ModelProps) {
  const { t } = useTranslation();
  const showsIcons = useAtomValue(showConnectionIconsAtom);
  const { llmConnections = [] } = useOptionalAppShellContext() ?? {};
  const toggleVision = useModelVisionToggle();
  const connection = useChatConnection(props.currentConnection);
  const onlyModel = onlyModelOf(connection);
  // The sole model is passed as the default here, not the connection's own defaultModel, so a
  // connection with several models does not look like one without a choice.
  const mode = derivePickerMode({
    ...props,
    connectionDefaultModel: onlyModel,
    connectionCount: llmConnections.length,
  });
  const models: ConnectionModel[] = connection ? modelsOf(connection) : [...ANTHROPIC_MODELS];
  // The stored id is matched against the offered ones first. If none fits it is kept as it is, so
  // a model that has left the list can still be named.
  const chosenId =
    props.currentModel && (findOfferedModel(props.currentModel, models.map(connectionModelId)) ?? props.currentModel);
  // The sole model outranks even a stored choice; after that come the choice, the connection's
  // default and the first model listed.
  const currentId = onlyModel ?? chosenId ?? connection?.defaultModel ?? connectionModelId(models[0] ?? '');
  const current = models.find((model) => connectionModelId(model) === currentId);

  // The connection is changed and awaited before the model, so that the model is not set while the
  // chat still has its former connection. If that change rejects, the model stays as it was and
  // the row's catch reports the error.
  const pick = async (id: string, of?: Connection) => {
    if (of && of !== connection) await props.onConnectionChange?.(of.slug);
    props.onModelChange?.(id, of?.slug);
  };
  const rowOf = (model: ConnectionModel, label: string, of?: Connection): ModelRow => {
    const id = connectionModelId(model);
    const entry = typeof model === 'object' ? model : undefined;
    // Without a connection this is true, but then the row gets no switch either. The toggle asks
    // for the opposite of the value held at this render.
    const isOn = !of || modelSupportsImages(of, id);
    // Where no connection exists, both sides of the comparison in isCurrent are undefined, so a
    // built-in model can still be marked as current. A description key without a translation falls
    // back to the model's plain description.
    return {
      id,
      label,
      description: entry?.descriptionKey
        ? t(entry.descriptionKey, { defaultValue: entry.description })
        : entry?.description,
      provider: entry ? entry.provider : of?.providerType,
      isCurrent: of === connection && id === currentId,
      vision:
        of && isCompatProvider(of.providerType)
          ? { isOn, toggle: () => void toggleVision(of.slug, id, !isOn) }
          : undefined,
      pick: () => void pick(id, of).catch(reportError),
    };
  };
  // The names are gathered from the whole list before the first row is labelled, so each label is
  // made with its neighbours in view.
  const rowsFor = (listed: readonly ConnectionModel[], of?: Connection): ModelRow[] => {
    const nameOf = namesWithin(listed);
    return listed.map((model) => rowOf(model, modelLabel(model, nameOf), of));
  };
  const name = shownName(current, currentId);
  // Built from the bare id, so this row has no description and takes its provider from the
  // connection, even if the list holds a fuller entry.
  const currentRow = rowOf(currentId, name, connection);
  const lockedRow = { ...currentRow, description: t('chat.connectionDefault'), pick: undefined };
  // A model counts as able to think unless its entry says false outright; plain strings and
  // unlisted ids pass. Connection icons need at least two connections to tell apart, besides the
  // setting.
  return {
    mode,
    name,
    connection,
    currentRow,
    rows: mode === 'locked-single' ? [lockedRow] : rowsFor(models, connection),
    rowsOf: (of: Connection) => rowsFor(modelsOf(of), of),
    groups: groupConnectionsByProvider(llmConnections),
    canThink: typeof current !== 'object' || current.supportsThinking !== false,
    showsIcon: llmConnections.length > 1 && showsIcons,
  };
}
