import { useSetAtom } from 'jotai';
import { Plug } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { connectionWizardAtom } from '../../../atoms/shell.ts';
import { Button } from '../../ui/button.tsx';

/** Stands in place of the model menu for as long as there is no connection. */
export function ConnectModelButton() {
  const { t } = useTranslation();
  const openWizard = useSetAtom(connectionWizardAtom);
  return (
    <Button type="button" variant="secondary" size="sm" onClick={() => openWizard({ kind: 'add' })}>
      <Plug />
      {t('onboarding.connectModel')}
    </Button>
  );
}
