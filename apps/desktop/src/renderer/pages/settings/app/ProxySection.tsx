/*
 * Edits the proxy settings in a draft and hands them to the stored setting only on submit.
 * Addresses are checked at that moment, and a wrong one stops the save and turns the error texts
 * on. The footer appears once the draft differs from the stored value.
 */
import { useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { SettingsCard, SettingsInput, SettingsSection, SettingsToggle } from '../../../components/settings/index.ts';
import type { Setting } from '../../../hooks/use-setting.ts';
import { FormFooter } from '../FormFooter.tsx';
import { useDraft } from '../use-draft.ts';
import { findProxyError, type ProxyFormState } from './proxy-form.ts';

export function ProxySection({ proxy }: { proxy: Setting<ProxyFormState> }) {
  const { t } = useTranslation();
  const { form, change, reset, save, isDirty, isSaving } = useDraft('proxy', proxy.value);
  // Half an address is no mistake yet.
  const [showsErrors, setShowsErrors] = useState(false);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // A disabled proxy is saved whatever its addresses hold, so half-typed text can't keep anyone
    // from switching it off.
    const isWrong = form.enabled && Boolean(findProxyError(form.httpProxy) ?? findProxyError(form.httpsProxy));
    // Set on success too, which clears the mark of an earlier failed attempt.
    setShowsErrors(isWrong);
    if (!isWrong) void save(() => proxy.set(form));
  };
  // Once errors are shown they are worked out on each render: a message goes as soon as its field
  // is right, and a new mistake appears while typing, until a submit succeeds in passing the
  // check.
  const addressField = (field: 'httpProxy' | 'httpsProxy', label: string) => {
    const errorKey = showsErrors ? findProxyError(form[field]) : undefined;
    return (
      <SettingsInput
        label={label}
        placeholder="http://proxy.example.com:8080"
        value={form[field]}
        error={errorKey && t(errorKey)}
        onChange={(text) => change({ [field]: text })}
      />
    );
  };
  // The address fields exist only while the proxy is enabled. The footer stays during a save even
  // if the draft no longer counts as changed.
  return (
    <SettingsSection title={t('settings.app.network')}>
      <form onSubmit={submit}>
        <SettingsCard>
          <SettingsToggle
            label={t('settings.app.proxy')}
            description={t('settings.app.proxyDesc')}
            checked={form.enabled}
            onCheckedChange={(enabled) => change({ enabled })}
          />
          {form.enabled && (
            <div className="flex flex-col gap-4 p-4">
              {addressField('httpProxy', t('settings.app.httpProxy'))}
              {addressField('httpsProxy', t('settings.app.httpsProxy'))}
              <SettingsInput
                label={t('settings.app.noProxy')}
                description={t('settings.app.noProxyDesc')}
                placeholder="localhost, .example.com"
                value={form.noProxy}
                onChange={(noProxy) => change({ noProxy })}
              />
            </div>
          )}
          {(isDirty || isSaving) && <FormFooter isSaving={isSaving} onReset={reset} />}
        </SettingsCard>
      </form>
    </SettingsSection>
  );
}
