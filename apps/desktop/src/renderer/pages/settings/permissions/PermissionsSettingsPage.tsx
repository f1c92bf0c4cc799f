/*
 * Shows the permission rules of one scope, the workspace's own or the defaults, as a table in
 * which rules can be denied or allowed again. The scope picks the reader, the file path, the texts
 * and the target of a write, so one component serves both. What was read passes through
 * buildPermissionRows into the table, and a toggle goes back through write, which stores the
 * change and then reads the file again. The rows thus follow the file and are never changed ahead
 * of it.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import type { PermissionsConfigFile } from '@velto/shared/permissions/rules/permissions-schema';
import type { DeniedToggle } from '@velto/shared/protocol/contract/tools';
import type { TFunction } from 'i18next';
import { useEffect, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { PermissionsDataTable } from '../../../components/info/index.ts';
import { Info_Alert } from '../../../components/info/Info_Alert.tsx';
import { SettingsCard, SettingsPage, SettingsSection } from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { useActiveWorkspace, useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useSettingsScope } from '../../../context/SettingsScopeContext.ts';
import { showSettingFailure, useSetting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { placeInWorkspace } from '../../../lib/place-in-workspace.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
import { EditAction } from '../EditAction.tsx';
import { buildPermissionRows, type RowTexts } from './permission-rows.ts';

/**
 * Three states are told apart by two fields: a config means that the rules were read, null without
 * a problem that there is no file yet, and null with a problem that it can't be read.
 */
interface RulesFile {
  config: PermissionsConfigFile | null;
  path?: string;
  /** Why the file can't be read. */
  problem?: string;
}

/**
 * The fallbacks are left out for the defaults, and buildPermissionRows takes their absence as the
 * sign to list no blocked tools.
 */
function textsOf(t: TFunction, isOwn: boolean): RowTexts {
  const fallbacks = {
    blockedTool: t('settings.permissions.blockedTool'),
    bashPattern: t('settings.permissions.bashPattern'),
    mcpPattern: t('settings.permissions.mcpPattern'),
    apiEndpoint: t('settings.permissions.apiEndpoint'),
    writePath: t('settings.permissions.writePath'),
  };
  return { writeTo: (path) => t('settings.permissions.writeTo', { path }), fallbacks: isOwn ? fallbacks : undefined };
}

/**
 * A failure becomes a value here, so that the page still renders and can show the reason in place
 * of the table. No path is returned, as the page derives it from the workspace.
 */
const readWorkspaceRules = (workspaceId: string): Promise<RulesFile> =>
  desktopApi()
    .getWorkspacePermissions(workspaceId)
    .then(
      (config) => ({ config }),
      (failure: unknown) => ({ config: null, problem: describeFailure(failure) }),
    );

function Unreadable({ problem }: { problem: string }) {
  const { t } = useTranslation();
  return (
    <Info_Alert role="alert" variant="error">
      <Info_Alert.Title>{t('settings.permissions.unreadable')}</Info_Alert.Title>
      <Info_Alert.Description>{problem}</Info_Alert.Description>
    </Info_Alert>
  );
}

export function PermissionsSettingsPage() {
  const { t } = useTranslation();
  const api = desktopApi();
  const scope = useSettingsScope();
  const isOwn = scope === 'workspace';
  const { activeWorkspaceId: workspaceId } = useAppShellContext();
  const workspace = useActiveWorkspace();
  const readOwn = () => readWorkspaceRules(workspaceId);
  // Until the first answer the value has neither config nor problem, which looks just like a
  // missing file. The page names this setting in needs.
  const file = useSetting<RulesFile>({ initial: { config: null }, read: isOwn ? readOwn : api.getDefaultPermissions });
  const {
    value: { config, path: defaultsPath, problem },
    reload,
  } = file;
  // Not kept with what was read: where a remote workspace lies may be known only afterwards.
  const path = isOwn && workspace ? placeInWorkspace(workspace, 'permissions.json') : defaultsPath;
  // The call returns its own unsubscribe function, which the effect hands to React as cleanup. It
  // listens in both scopes, so a change of the defaults also reads a workspace's own rules again.
  useEffect(() => desktopApi().onDefaultPermissionsChanged(() => void reload()), [reload]);
  // textsOf builds a new object at each call, so it is called inside the memo and its inputs are
  // the dependencies. With its result as a dependency the rows would be rebuilt at each render.
  const rows = useMemo(() => buildPermissionRows(config, textsOf(t, isOwn)), [config, t, isOwn]);
  // A refusal arrives as an ordinary answer and is turned into a rejection before the last step.
  // There reload and showSettingFailure are the two branches of one then, so after a failed write
  // nothing is reloaded.
  const write = (change: DeniedToggle) =>
    void api
      .setPermissionDenied({ scope, workspaceId, ...change })
      .then(throwIfRefused)
      .then(reload, showSettingFailure);
  // Lifting all denials of a missing file writes an empty one.
  const create = (
    <Button variant="outline" size="sm" onClick={() => write({ applyToAll: true, denied: false })}>
      {t('settings.permissions.createFile')}
    </Button>
  );
  const title = t(isOwn ? 'settings.permissions.own' : 'settings.permissions.defaults');
  return (
    <SettingsPage id="permissions" needs={[file]}>
      <SettingsSection
        title={title}
        description={t(isOwn ? 'settings.permissions.ownDesc' : 'settings.permissions.defaultsDesc')}
        action={
          <div className="flex items-center gap-2 max-md:flex-col max-md:items-end">
            <EditAction kind="edit-permissions" path={path} />
            {!config && !problem && create}
          </div>
        }
      >
        {problem ? (
          <Unreadable problem={problem} />
        ) : (
          <SettingsCard>
            <PermissionsDataTable
              data={rows}
              searchable
              fullscreen
              fullscreenTitle={title}
              maxHeight={460}
              onSetDenied={({ type, pattern }, denied) => write({ type, pattern, denied })}
              onSetAllDenied={(denied) => write({ applyToAll: true, denied })}
            />
          </SettingsCard>
        )}
      </SettingsSection>
    </SettingsPage>
  );
}
