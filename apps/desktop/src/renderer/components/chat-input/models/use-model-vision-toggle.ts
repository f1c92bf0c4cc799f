/*
 * Gives a callback that records whether a model takes images: it finds the connection by slug in
 * the app shell, saves the changed model list through the desktop API and then has the shell load
 * its connections again.
 */
import { setModelSupportsImages } from '@velto/shared/config/llm/llm-connections';
import { useTranslation } from 'react-i18next';
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { toast } from '../../ui/toaster.tsx';

/** Tells a custom endpoint's connection whether one of its models takes images. */
export function useModelVisionToggle() {
  const { t } = useTranslation();
  const shell = useOptionalAppShellContext();
  return async (connectionSlug: string, modelId: string, enabled: boolean): Promise<void> => {
    const listed = shell?.llmConnections.find(({ slug }) => slug === connectionSlug);
    if (!listed) return;
    const { slug, models } = setModelSupportsImages(listed, modelId, enabled);
    try {
      const { success, error } = await desktopApi().saveLlmConnection({ slug, models });
      // A refused save arrives as an answer, not as a rejection. Throwing leads both to the same
      // log entry and toast.
      if (!success) throw new Error(error);
      await shell?.refreshLlmConnections();
    } catch (error) {
      console.error('The image support of a model was not saved:', error);
      toast.error(t('chat.modelPicker.toggleVisionFailed'));
    }
  };
}
