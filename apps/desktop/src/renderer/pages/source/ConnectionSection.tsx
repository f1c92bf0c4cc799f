import { translateEngineText } from '@velto/shared/i18n/engine-text';
import {
  isOAuthSource,
  sourceHasSignIn,
  sourceNeedsAuthentication,
  type LoadedSource,
} from '@velto/shared/sources/types';
import { ForeignText } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { CircleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { connectionAttemptAtom } from '../../atoms/entities/source-connections.ts';
import { EditButton, EditPopover, getEditConfig } from '../../components/edit-popover/EditPopover.tsx';
import {
  ConnectionDot,
  STATUS_LOOKS,
  useConnectionStatus,
} from '../../components/entities/avatars/SourceStatusIndicator.tsx';
import { getBrowserSignIn } from '../../components/entity-lists/source-sign-in.ts';
import { Info_Alert, Info_Section, Info_Table } from '../../components/info/index.ts';
import { useSavedField } from '../../components/info/use-saved-field.ts';
import { Button } from '../../components/ui/button.tsx';
import { Input } from '../../components/ui/input.tsx';
import { useSources } from '../../hooks/use-workspace-entities.ts';
import { formatRelativeTime } from '../../lib/dates.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import { getConnectionDescription, getSourceUrl } from './source-facts.ts';

export interface SourceSectionProps {
  workspaceId: string;
  source: LoadedSource;
}

function CostPerCallRow({ workspaceId, source: { config } }: SourceSectionProps) {
  const { t } = useTranslation();
  const { refresh } = useSources(workspaceId);
  const field = useSavedField(String(config.costPerCallUsd ?? ''), async (text) => {
    const cost = Number(text.replace(',', '.'));
    if (!Number.isFinite(cost) || cost < 0 || cost === (config.costPerCallUsd ?? 0)) return;
    await desktopApi().setSourceCost(workspaceId, config.slug, text.trim() ? cost : null);
    await refresh();
  });
  const label = t('sourceInfo.costPerCall');
  return (
    <Info_Table.Row label={label} className="items-center">
      <span className="flex items-center gap-1.5">
        ${/* Not of the type "number", which hands over a mistyped price as an empty one, and so would remove it. */}
        <Input {...field} inputMode="decimal" placeholder="0.00" aria-label={label} className="w-28 text-right" />
      </span>
    </Info_Table.Row>
  );
}

/** Their values are in the store, or still missing. */
const hasSecretVariables = ({ mcp }: LoadedSource['config']) => Object.values(mcp?.env ?? {}).includes('');

/**
 * A key is asked for by an agent, which knows the form that the service wants and tests it. It begins by itself: whoever
 * pressed "Sign in" would write the key into an empty field, and so into a chat. The button stays once there is a key:
 * the agent has more to ask, and the key may be a wrong one.
 */
function SignInButton({ workspaceId, source }: SourceSectionProps) {
  const { t } = useTranslation();
  const isWaiting = sourceNeedsAuthentication(source);
  const isOAuth = isOAuthSource(source);
  const authorize = isOAuth ? () => navigate(routes.action.oauth(source.config.slug)) : undefined;
  const signIn = isWaiting ? getBrowserSignIn(workspaceId, source) : undefined;
  if (!signIn && !sourceHasSignIn(source) && !hasSecretVariables(source.config)) return null;
  const again = isOAuth ? 'engine.action.reauthenticate' : 'engine.action.updateCredentials';
  const label = t(isWaiting ? 'sources.signIn' : again);
  const button = (
    <Button variant="outline" size="sm" onClick={signIn ?? authorize}>
      {label}
    </Button>
  );
  if (signIn ?? authorize) return button;
  return <EditPopover {...getEditConfig('source-sign-in', source.folderPath)} trigger={button} firstMessage={label} />;
}

export function ConnectionSection({ workspaceId, source }: SourceSectionProps) {
  const { t } = useTranslation();
  const { config, folderPath } = source;
  const status = useConnectionStatus(source);
  const { at: triedAt = config.lastTestedAt } = useAtomValue(connectionAttemptAtom(source)) ?? {};
  const command = config.mcp?.command && [config.mcp.command, ...(config.mcp.args ?? [])].join(' ');
  const address = getSourceUrl(config) ?? command;
  const edit = folderPath && <EditPopover trigger={<EditButton />} {...getEditConfig('source-config', folderPath)} />;
  const failure = config.connectionError && (
    <Info_Alert role="alert" variant="error" icon={<CircleAlert />} className="mx-4 mb-4">
      {translateEngineText(config.connectionError, config.said)}
    </Info_Alert>
  );
  return (
    <Info_Section title={t('sourceInfo.connection')} description={t(getConnectionDescription(config))} actions={edit}>
      <Info_Table footer={failure}>
        {address && (
          <Info_Table.Row
            label={t('common.location')}
            value={
              <ForeignText isCode className="text-sm">
                {address}
              </ForeignText>
            }
          />
        )}
        <Info_Table.Row label={t('sidebar.groupByStatus')} className="items-center">
          <span className="flex flex-wrap items-center gap-2">
            <ConnectionDot source={source} />
            <span className="mr-auto">{t(STATUS_LOOKS[status].title)}</span>
            <SignInButton workspaceId={workspaceId} source={source} />
          </span>
        </Info_Table.Row>
        {/* A folder is simply there, and a sign-in has reached its service. "Connected, never tested" would read as a doubt. */}
        {(triedAt || status !== 'connected') && (
          <Info_Table.Row label={t('sourceInfo.lastTested')} value={formatRelativeTime(triedAt)} />
        )}
        {folderPath && <CostPerCallRow workspaceId={workspaceId} source={source} />}
      </Info_Table>
    </Info_Section>
  );
}
