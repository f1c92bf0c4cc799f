/*
 * Shows the application's general switches, the network proxy and the version with its update
 * buttons. What appears depends on whether the channel for setting the proxy is available: without
 * it, keep-awake and the proxy are neither shown nor listed among the page's needs. Stored
 * settings are read and written through the desktop API, classic mode goes through its own hook
 * and setter, and the version section draws on the update checker alone.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { useTranslation } from 'react-i18next';
import { SettingsCardSection, SettingsPage, SettingsRow, SettingsToggle } from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { useUpdateChecker } from '../../../hooks/desktop/use-update-checker.ts';
import { useSetting } from '../../../hooks/use-setting.ts';
import { useSwitch } from '../../../hooks/use-switch.ts';
import { setClassicModeEnabled, useClassicMode } from '../../../lib/air/classic-mode.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { StoredToggle } from '../StoredToggle.tsx';
import { toProxyForm, toProxySettings } from './proxy-form.ts';
import { ProxySection } from './ProxySection.tsx';

/** Only a feed names a latest version. Without one a check would say "up to date" and know nothing. */
function About() {
  const { t } = useTranslation();
  const { updateInfo, isDownloading, isReadyToInstall, downloadProgress, checkForUpdates, installUpdate } =
    useUpdateChecker();
  // Until there is update information the whole section is left out, the current version included.
  if (!updateInfo) return null;
  // After an error the check is offered even if a version is already available. Otherwise it takes
  // a known latest version that is not on offer: latestVersion null hides the button, and so does
  // available true.
  const { currentVersion, latestVersion, available, downloadState } = updateInfo;
  // By itself the application tries again only hours after a failure.
  const canCheck = downloadState === 'error' || (latestVersion && !available);
  // Shown only while nothing is downloading, as the progress text takes its place.
  const offer = available ? t('update.availableDesc', { version: latestVersion }) : undefined;
  return (
    <SettingsCardSection title={t('settings.app.about')}>
      <SettingsRow
        label={t('settings.app.version')}
        description={isDownloading ? t('update.downloadingDesc', { progress: downloadProgress }) : offer}
      >
        <span className="text-muted tabular">{currentVersion}</span>
        {isReadyToInstall && (
          <Button size="sm" onClick={() => void installUpdate()}>
            {t('update.restartToUpdate')}
          </Button>
        )}
        {canCheck && (
          <Button size="sm" variant="outline" onClick={() => void checkForUpdates()}>
            {t('menu.checkForUpdates')}
          </Button>
        )}
      </SettingsRow>
    </SettingsCardSection>
  );
}

/**
 * Classic mode is no setting object like the others, so it has nothing to add to the page's needs.
 */
export function AppSettingsPage() {
  const { t } = useTranslation();
  const api = desktopApi();
  const isClassic = useClassicMode();
  const notifications = useSwitch('notificationsEnabled');
  const keepAwake = useSwitch('keepAwakeWhileRunning');
  // Begins as a disabled form with empty addresses, so the inputs have strings to show before the
  // read answers.
  const proxy = useSetting({
    initial: toProxyForm(),
    // The read may bring nothing at all; toProxyForm then fills in each field.
    read: () => api.getNetworkProxy().then(toProxyForm),
    write: (form) => api.setNetworkProxy(toProxySettings(form)),
  });
  // They are of the server's machine, which lets no thin client change them.
  const isOwnServer = api.isChannelAvailable(RPC_CHANNELS.settings.SET_NETWORK_PROXY);
  // The hooks above run in either case, since React allows no conditional hooks. Only what the
  // page needs and shows is narrowed.
  return (
    <SettingsPage id="app" needs={isOwnServer ? [notifications, keepAwake, proxy] : [notifications]}>
      <SettingsCardSection title={t('settings.app.general')}>
        <StoredToggle
          setting={notifications}
          label={t('settings.app.notifications')}
          description={t('settings.app.notificationsDesc')}
        />
        {isOwnServer && (
          <StoredToggle
            setting={keepAwake}
            label={t('settings.app.keepAwake')}
            description={t('settings.app.keepAwakeDesc')}
          />
        )}
        <SettingsToggle
          label={t('settings.app.classicMode')}
          description={t('settings.app.classicModeDesc')}
          checked={isClassic}
          onCheckedChange={setClassicModeEnabled}
        />
      </SettingsCardSection>
      {isOwnServer && <ProxySection proxy={proxy} />}
      <About />
    </SettingsPage>
  );
}
