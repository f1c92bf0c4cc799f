import { useTranslation } from 'react-i18next';
import type { NavigationState } from '../../../../shared/navigation-state.ts';
import { ChatPage } from '../../../pages/ChatPage.tsx';
import { StartPage } from '../../../pages/StartPage.tsx';
import { PanelHeader } from './PanelHeader.tsx';

/** The page that a panel's route names. */
export function MainContentPanel({ state }: { state: NavigationState | null }) {
  const { t } = useTranslation();
  if (state?.navigator === 'sessions') {
    const sessionId = state.details?.sessionId;
    return sessionId ? <ChatPage key={sessionId} sessionId={sessionId} /> : <StartPage />;
  }
  return (
    <>
      <PanelHeader title="" />
      <p className="text-faint m-auto p-8 text-center">{t('errors.pageNotFound')}</p>
    </>
  );
}
