import { VeltoMark } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { PanelHeader } from '../components/app-shell/PanelHeader.tsx';
import { Button } from '../components/ui/button.tsx';
import { useActionRegistry, useHotkeyLabel } from '../actions/registry.tsx';

/** A list with nothing open beside it. */
export function StartPage() {
  const { t } = useTranslation();
  const registry = useActionRegistry();
  const hotkey = useHotkeyLabel('app.newChat');
  return (
    <>
      <PanelHeader title="" />
      <div className="m-auto flex flex-col items-center gap-4 p-8 pb-24 text-center">
        <VeltoMark className="text-ghost size-9" />
        <p className="text-muted max-w-xs text-balance">{t('start.noSelection')}</p>
        <Button variant="outline" onClick={() => registry.execute('app.newChat')}>
          {t('menu.newChat')}
          {hotkey && <kbd className="text-faint font-sans text-sm font-normal">{hotkey}</kbd>}
        </Button>
      </div>
    </>
  );
}
