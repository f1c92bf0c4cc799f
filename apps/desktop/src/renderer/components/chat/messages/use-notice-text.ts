import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { useStore } from 'jotai';
import { useTranslation } from 'react-i18next';
import { sessionAtomFamily } from '../../../atoms/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { effectiveConnection } from '../../../lib/sessions/session-connection.ts';

/** What the engine says whenever it tries refused credentials once more. */
const RENEWING_SIGN_IN = 'Token expired, refreshing session…';

/** A notice in the user's language. Only a sign-in expires and can be renewed; a key was simply refused. */
export function useNoticeText(notice: string, sessionId: string): string {
  const { t } = useTranslation();
  const { llmConnections } = useAppShellContext();
  const store = useStore();
  if (notice !== RENEWING_SIGN_IN) return translateEngineText(notice);
  const { llmConnection } = store.get(sessionAtomFamily(sessionId)) ?? {};
  const isSignIn = effectiveConnection(llmConnections, llmConnection)?.authType === 'oauth';
  return isSignIn ? translateEngineText(notice) : t('chat.credentialsRefused');
}
