import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { routes } from '../../../shared/routes.ts';
import { getSettingsPage, type SettingsSubpage } from '../../../shared/settings-registry.ts';
import { useSettingsScope } from '../../context/SettingsScopeContext.ts';
import { PageColumn, PageFailure } from '../info/Info_Page.tsx';
import { PanelHeader } from '../panel/PanelHeader.tsx';
import { Button } from '../ui/button.tsx';
import { LoadingIndicator } from '../ui/display/loading-indicator.tsx';
import { HeaderMenu } from '../ui/header/header-menu.tsx';

/** As `useSetting` tells it. */
interface Load {
  isLoading: boolean;
  error?: string;
  reload: () => unknown;
}

interface SettingsPageProps {
  id: SettingsSubpage;
  /** What must be read before the page shows: a default in its place could be saved over what is stored. */
  needs?: readonly Load[];
  /** The page has no controls that the keyboard could scroll it by. */
  isText?: boolean;
  children: ReactNode;
}

function Body({ id, needs = [], isText, children }: SettingsPageProps) {
  const { t } = useTranslation();
  const error = needs.find((load) => load.error)?.error;
  if (needs.some(({ isLoading }) => isLoading)) return <LoadingIndicator className="flex-1" />;
  const textLabel = isText ? t(getSettingsPage(id).labelKey) : undefined;
  if (!error)
    return (
      <PageColumn className="gap-8" textLabel={textLabel}>
        {children}
      </PageColumn>
    );
  return (
    <PageFailure error={error}>
      <Button variant="outline" onClick={() => needs.forEach((load) => load.reload())}>
        {t('common.retry')}
      </Button>
    </PageFailure>
  );
}

/** The frame of every settings page: its header, its states and its column of sections. */
export function SettingsPage(props: SettingsPageProps) {
  const { t } = useTranslation();
  return (
    <div className="flex h-full min-h-0 flex-col">
      <PanelHeader
        title={t(getSettingsPage(props.id).labelKey)}
        actions={<HeaderMenu route={routes.view.settingsInScope(props.id, useSettingsScope())} />}
      />
      <Body {...props} />
    </div>
  );
}
