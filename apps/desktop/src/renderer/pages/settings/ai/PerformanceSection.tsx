/*
 * Offers the performance switches and, once there is something to show, the token savings measured
 * so far. Each switch loads and stores its own value by name, so a failure of one does not lock
 * the others. The tool's status and its savings are read separately; the status only steers the
 * text and availability of the last switch.
 */
import { useTranslation } from 'react-i18next';
import { SettingsCardSection, SettingsRow, SettingsToggle } from '../../../components/settings/index.ts';
import { useActiveWorkspace } from '../../../context/AppShellContext.tsx';
import { useSetting } from '../../../hooks/use-setting.ts';
import { useSwitch } from '../../../hooks/use-switch.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { formatDecimal } from '../../../lib/figures.ts';

/**
 * Below 1000 the count is shown as it is, so 999 stays 999. From there 1500 is formatted as 1.5
 * with a K, and from a million on 2,500,000 as 2.5 with an M.
 */
function formatTokenCount(count: number): string {
  if (count < 1000) return String(count);
  return count < 1_000_000 ? `${formatDecimal(count / 1000, 1)}K` : `${formatDecimal(count / 1_000_000, 1)}M`;
}

interface SelfLoadingToggleProps {
  name: 'extendedPromptCache' | 'enable1MContext' | 'rtkEnabled';
  label: string;
  description: string;
  /** Such a setting can still be switched off. */
  isUnavailable?: boolean;
}

/**
 * An error takes the place of the description and locks the switch, as does loading, because the
 * value shown is then not known to be the stored one.
 */
function SelfLoadingToggle({ name, label, description, isUnavailable }: SelfLoadingToggleProps) {
  const { value, set, isLoading, error } = useSwitch(name);
  return (
    <SettingsToggle
      label={label}
      description={error ?? description}
      checked={value}
      disabled={isLoading || Boolean(error) || (isUnavailable && !value)}
      onCheckedChange={(isOn) => void set(isOn)}
    />
  );
}

export function PerformanceSection() {
  const { t } = useTranslation();
  const api = desktopApi();
  const rtk = useSetting({ initial: null, read: () => api.getRtkStatus({ refresh: true }) });
  // Null until read. The savings row below also needs at least one counted command, so no empty
  // meter is drawn.
  const { value: gain } = useSetting({ initial: null, read: () => api.getRtkGain() });
  // Strictly null: before the status has arrived the optional chain gives undefined, which must
  // not count as missing.
  const isMissing = rtk.value?.path === null;
  // With a remote workspace the section gets an extra description.
  const isWorkElsewhere = Boolean(useActiveWorkspace()?.remoteServer);
  return (
    <SettingsCardSection
      title={t('settings.ai.performance')}
      description={isWorkElsewhere ? t('settings.ai.performanceHere') : undefined}
    >
      <SelfLoadingToggle
        name="extendedPromptCache"
        label={t('settings.ai.extendedPromptCache')}
        description={t('settings.ai.extendedPromptCacheDesc')}
      />
      <SelfLoadingToggle
        name="enable1MContext"
        label={t('settings.ai.longContext')}
        description={t('settings.ai.longContextDesc')}
      />
      <SelfLoadingToggle
        name="rtkEnabled"
        label={t('settings.ai.rtk')}
        description={t(isMissing ? 'settings.ai.rtkMissing' : 'settings.ai.rtkDesc')}
        isUnavailable={isMissing}
      />
      {gain && gain.totalCommands > 0 && (
        <SettingsRow label={t('settings.ai.rtkSaved', { tokens: formatTokenCount(gain.totalSaved) })}>
          <meter aria-label={t('settings.ai.rtk')} value={gain.avgSavingsPct} max={100} className="w-32" />
          <span className="tabular">{Math.round(gain.avgSavingsPct)} %</span>
        </SettingsRow>
      )}
    </SettingsCardSection>
  );
}
