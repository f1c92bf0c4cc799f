import { resolveEffectiveConnectionSlug } from '@velto/shared/config/llm/llm-connections';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { useStore } from 'jotai';
import { useTranslation } from 'react-i18next';
import { sessionAtomFamily } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';

/** What the engine says whenever it tries refused credentials once more. */
const RENEWING_SIGN_IN = 'Token expired, refreshing session…';

/** A notice in the user's language. Only a sign-in expires and can be renewed; a key was simply refused. */
export function useNoticeText(notice: string, sessionId: string): string {
  const { t } = useTranslation();
  const { llmConnections, workspaceDefaultLlmConnection } = useAppShellContext();
  const store = useStore();
  if (notice !== RENEWING_SIGN_IN) return translateEngineText(notice);
  const { llmConnection } = store.get(sessionAtomFamily(sessionId)) ?? {};
  const slug = resolveEffectiveConnectionSlug(llmConnection, workspaceDefaultLlmConnection, llmConnections);
  const isSignIn = llmConnections.find((known) => known.slug === slug)?.authType === 'oauth';
  return isSignIn ? translateEngineText(notice) : t('chat.credentialsRefused');
}
