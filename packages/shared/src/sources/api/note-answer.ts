import { tell } from '../../i18n/say.ts';
import { debug } from '../../utils/debug.ts';
import { loadSourceConfig, markSource, markSourceWorking } from '../storage.ts';
import { sourceHasSignIn, whyRefused, type LoadedSource } from '../types.ts';

/**
 * What an API answers tells everybody whether its source works. It may refuse a key for one call only, or take it again
 * once its user has paid, so agents can go on trying.
 */
export function noteAnswer(
  { workspaceRootPath: root, config: { slug } }: LoadedSource,
  { ok, status }: Response,
): void {
  try {
    if (ok) return markSourceWorking(root, slug);
    const config = status === 401 && loadSourceConfig(root, slug);
    // Without the sign-in, it waits for one already.
    if (!config || !config.isAuthenticated || !sourceHasSignIn({ config })) return;
    markSource(root, slug, { connectionStatus: 'failed', ...tell({ connectionError: whyRefused({ config }) }) });
  } catch (error) {
    debug('[noteAnswer] The state of the source was not saved:', slug, error);
  }
}
