/*
 * Shows which AI defaults a workspace overrides and lets each be changed or handed back to the
 * application. Three separate settings hold the connection, model and thinking level, with null
 * meaning that the application's value applies. The chosen connection, or else the default one,
 * decides which models are offered, so the model row depends on the connection row. The
 * collapsible header sums up the overrides in one line.
 */
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { getModelShortName } from '@velto/shared/config/models';
import { findOfferedModel } from '@velto/shared/config/models/models-bedrock';
import type { ThinkingLevel } from '@velto/shared/config/models/thinking';
import type { Workspace } from '@velto/shared/config/types';
import { ChevronRight } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { WorkspacePicture } from '../../../components/entities/avatars/WorkspaceMarks.tsx';
import {
  SettingsCard,
  SettingsMenuSelectRow,
  type SettingsMenuSelectOption,
} from '../../../components/settings/index.ts';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../../components/ui/display/collapsible.tsx';
import { useSetting, type Setting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import {
  getConnectionOptions,
  getModelOptionsForConnection,
  getThinkingOptions,
  joinParts,
} from './describe-connection.ts';

/** Stands for no override in the menus, and is never stored. */
const GLOBAL = 'global';

interface WorkspaceOverrideCardProps {
  workspace: Workspace;
  llmConnections: LlmConnectionWithStatus[];
}

/**
 * Reads the workspace's settings and picks a single key. Missing settings and an empty string both
 * become null, so callers have only one form of "no override" to handle.
 */
const useOverride = (workspaceId: string, key: 'defaultLlmConnection' | 'model' | 'thinkingLevel') =>
  useSetting<string | null>({
    initial: null,
    read: async () => (await desktopApi().getWorkspaceSettings(workspaceId))?.[key] || null,
    // The cast only satisfies the setter's type, which is shared by three keys; at run time the
    // value may just as well be a connection slug or a model id.
    write: (value) => desktopApi().updateWorkspaceSetting(workspaceId, key, value as ThinkingLevel | null),
  });

/**
 * Translates between null in the setting and the menu's own entry for inheriting, in both
 * directions. The stored value doubles as placeholder, for when it matches none of the options.
 */
function OverrideRow(props: { label: string; setting: Setting<string | null>; options: SettingsMenuSelectOption[] }) {
  const { label, setting, options } = props;
  const { t } = useTranslation();
  const inherit = { value: GLOBAL, label: t('settings.ai.useDefault'), description: t('settings.ai.inheritFromApp') };
  return (
    <SettingsMenuSelectRow
      label={label}
      value={setting.value ?? GLOBAL}
      placeholder={setting.value ?? undefined}
      options={[inherit, ...options]}
      onValueChange={(value) => void setting.set(value === GLOBAL ? null : value)}
    />
  );
}

export function WorkspaceOverrideCard({ workspace, llmConnections }: WorkspaceOverrideCardProps) {
  const { t } = useTranslation();
  const connection = useOverride(workspace.id, 'defaultLlmConnection');
  const model = useOverride(workspace.id, 'model');
  const thinking = useOverride(workspace.id, 'thinkingLevel');
  const levels = getThinkingOptions();
  // An override naming a connection that is not in the list gives undefined here, not the default
  // connection. The summary then shows the bare slug.
  const effective = llmConnections.find(({ slug, isDefault }) =>
    connection.value ? slug === connection.value : isDefault,
  );
  const modelOptions = getModelOptionsForConnection(effective);
  const modelIds = modelOptions.map(({ value }) => value);
  // A stored model is matched to the id under which this connection offers it, so that the menu
  // can mark it. Without a match the stored id is kept and stays visible.
  const modelId = model.value && (findOfferedModel(model.value, modelIds) ?? model.value);
  // Only set values contribute: with a connection override and the other two null, the line is
  // just that connection's name. An unknown thinking level appears as stored.
  const overrides = joinParts([
    connection.value && (effective?.name ?? connection.value),
    modelId && getModelShortName(modelId),
    levels.find(({ value }) => value === thinking.value)?.label ?? thinking.value,
  ]);
  // Only the connection's loading state is awaited, and an empty line means that the defaults are
  // in use. An error in reading the connection takes precedence over this text in the header.
  const summary = connection.isLoading ? t('common.loading') : overrides || t('settings.ai.usingDefaults');
  return (
    <SettingsCard divided={false}>
      {/* Open at first, since it is all that its page holds. */}
      <Collapsible defaultOpen>
        <CollapsibleTrigger>
          <button
            type="button"
            className="group hover:bg-fill-1 flex w-full items-center gap-3 px-4 py-3 text-left -outline-offset-2"
          >
            <WorkspacePicture workspace={workspace} isLarge />
            <span className="min-w-0 flex-1 wrap-anywhere">
              <span className="block font-medium">{workspace.name}</span>
              <span className="text-muted">{connection.error ?? summary}</span>
            </span>
            <ChevronRight className="text-faint size-4 transition-transform group-aria-expanded:rotate-90" />
          </button>
        </CollapsibleTrigger>
        <CollapsibleContent className="border-line border-t">
          <OverrideRow
            label={t('onboarding.connection')}
            setting={connection}
            options={getConnectionOptions(llmConnections)}
          />
          <OverrideRow label={t('onboarding.model')} setting={{ ...model, value: modelId }} options={modelOptions} />
          <OverrideRow label={t('thinking.title')} setting={thinking} options={levels} />
        </CollapsibleContent>
      </Collapsible>
    </SettingsCard>
  );
}
