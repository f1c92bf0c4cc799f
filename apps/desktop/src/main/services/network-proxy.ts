import { getUsedProxies, prepareProxies, setNetworkProxySettings } from '@velto/shared/config/proxy';
import type { NetworkProxySettings } from '@velto/shared/config/types';
import { chooseProxy, type ProxyAddresses } from '@velto/shared/utils/network/proxy-choice';
import type { Dispatcher } from 'undici';
import { mainLog } from '../logger/index.ts';
import type { Shell } from '../shell/types.ts';
import { toProxyRules } from './proxy-rules.ts';

let installed: Dispatcher | undefined;

/** For all requests of this process, those of the global `fetch` too; ones under way finish as they began. */
export async function configureHttpStackProxy(proxies: ProxyAddresses | undefined): Promise<void> {
  const isWanted = Boolean(proxies?.httpProxy || proxies?.httpsProxy);
  if (!isWanted && !installed) return;
  // Loaded only here, since most people have no proxy and every start would wait for it.
  const { Agent, Pool, ProxyAgent, setGlobalDispatcher } = await import('undici');
  const previous = installed;
  installed = new Agent({
    factory(origin, options) {
      const uri = proxies && chooseProxy(String(origin), proxies);
      // Proxies commonly refuse tunnels to ports other than 443, so plain requests go without one.
      return uri ? new ProxyAgent({ uri, proxyTunnel: false }) : new Pool(origin, options);
    },
  });
  setGlobalDispatcher(installed);
  previous?.close().catch(() => undefined);
}

/** Sends this process's requests and, from a browser's next start, those of all pages where the saved settings say. */
export async function applyConfiguredProxySettings(shell: Pick<Shell, 'setProxy'>): Promise<void> {
  await prepareProxies();
  const proxies = getUsedProxies();
  const enabled = proxies !== undefined;
  const { httpProxy, httpsProxy, noProxy } = proxies ?? {};
  const flags = { hasHttpProxy: Boolean(httpProxy), hasHttpsProxy: Boolean(httpsProxy), hasNoProxy: Boolean(noProxy) };
  mainLog.info('Network proxy:', { enabled, ...flags });
  shell.setProxy(toProxyRules({ enabled, httpProxy, httpsProxy, noProxy }));
  await configureHttpStackProxy(proxies);
}

export async function updateConfiguredProxySettings(
  shell: Pick<Shell, 'setProxy'>,
  settings: NetworkProxySettings,
): Promise<void> {
  setNetworkProxySettings(settings);
  await applyConfiguredProxySettings(shell);
}
