import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { isOAuthSource, sourceNeedsAuthentication, type LoadedSource } from '@velto/shared/sources/types';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import { showFailure } from '../ui/show-failure.ts';
import { toast } from '../ui/toaster.tsx';

/** By workspace and source: a second call must not load the start page over a sign-in that is under way. */
const signInPanes = new Map<string, string | undefined>();

/** Opens a connector's website, or confirms that the user is signed in there. Undefined for other sources. */
export function getBrowserSignIn(workspaceId: string, { config }: LoadedSource): (() => void) | undefined {
  if (config.type !== 'browser' || !desktopApi().isChannelAvailable(RPC_CHANNELS.browserPane.LIST)) return undefined;
  const signIn = async () => {
    const key = `${workspaceId}/${config.slug}`;
    const open = (await desktopApi().browserPane.list()).find(({ id }) => id === signInPanes.get(key));
    const options = open && { paneId: open.id, checkOnly: true };
    const { signedIn, paneId, marker, error } = await desktopApi().browserConnectorSignIn(
      workspaceId,
      config.slug,
      options,
    );
    signInPanes.set(key, paneId);
    if (open && !signedIn) await desktopApi().browserPane.focus(open.id);
    if (error) toast.error(i18n.t('auth.signInFailed'), { description: translateEngineText(error) });
    else if (!marker) toast.info(i18n.t('browser.signInNotChecked'));
    else if (signedIn) toast.success(i18n.t('auth.titleConnected', { name: config.name }));
    else toast.info(i18n.t('auth.completeInBrowser'));
  };
  return () => void signIn().catch(showFailure);
}

/** The first source that waits for the user. */
export function findWaitingSource(sources: readonly LoadedSource[]) {
  const source = sources.find((one) => one.config.enabled !== false && sourceNeedsAuthentication(one));
  if (!source) return undefined;
  const { slug, name } = source.config;
  const route = isOAuthSource(source) ? routes.action.oauth(slug) : routes.view.sources({ sourceSlug: slug });
  return {
    state: isOAuthSource(source) ? 'mcp_auth' : 'api_auth',
    reason: name,
    onAction: () => navigate(route),
  } as const;
}
