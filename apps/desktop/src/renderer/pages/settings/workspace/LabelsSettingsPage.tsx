/*
 * The settings page for a workspace's labels: an explanation, the table of labels and the table of
 * rules that apply them. Both tables are fed from one call of useLabels, and editing goes through
 * an EditAction for each of them. The page has no state of its own.
 */
import { useTranslation } from 'react-i18next';
import { AutoRulesDataTable, Info_Section, LabelsDataTable } from '../../../components/info/index.ts';
import { SettingsPage } from '../../../components/settings/index.ts';
import { useActiveWorkspace } from '../../../context/AppShellContext.tsx';
import { useLabels } from '../../../hooks/use-workspace-entities.ts';
import { EditAction } from '../EditAction.tsx';
import { AboutSection } from './AboutSection.tsx';
import { loadOf } from './list-load.ts';

export function LabelsSettingsPage() {
  const { t } = useTranslation();
  const workspace = useActiveWorkspace();
  // Everything but the labels stays together as the load state. loadOf passes it to the page only
  // while there are no labels, so a later refresh doesn't replace the tables.
  const { labels, ...list } = useLabels(workspace?.id);
  // Shared by both tables: the rules table gets the labels themselves, not a separate list of
  // rules.
  const table = { data: labels, searchable: true, fullscreen: true, maxHeight: 350 };
  return (
    <SettingsPage id="labels" needs={loadOf(labels, list)}>
      <AboutSection
        feature="labels"
        title={t('settings.labels.aboutLabels')}
        paragraphs={[t('settings.labels.aboutText1'), t('settings.labels.aboutText2'), t('settings.labels.aboutText3')]}
      />
      <Info_Section
        title={t('settings.labels.labelHierarchy')}
        description={t('settings.labels.labelHierarchyDesc')}
        actions={<EditAction kind="edit-labels" path={workspace} />}
      >
        {labels.length > 0 ? (
          <LabelsDataTable {...table} fullscreenTitle={t('settings.labels.labelHierarchy')} />
        ) : (
          <div className="px-4 py-8 text-center">
            <p className="text-muted">{t('settings.labels.noLabels')}</p>
            <p className="text-faint text-sm">{t('settings.labels.noLabelsDesc')}</p>
          </div>
        )}
      </Info_Section>
      <Info_Section
        title={t('settings.labels.autoApplyRules')}
        description={t('settings.labels.autoApplyRulesDesc')}
        actions={<EditAction kind="edit-auto-rules" path={workspace} />}
      >
        <AutoRulesDataTable {...table} />
      </Info_Section>
    </SettingsPage>
  );
}
