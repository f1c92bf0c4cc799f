import { join } from 'node:path';
import type { NetworkProxySettings, StoredConfig } from '@velto/shared/config/types';
import { readJsonFileSync } from '@velto/shared/utils/disk/files';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import type { ProxyRules } from '../shell/types.ts';

export function toProxyRules({ enabled, httpProxy, httpsProxy, noProxy }: NetworkProxySettings): ProxyRules | null {
  const entries = noProxy?.split(',').map((entry) => entry.trim());
  return enabled ? { httpProxy, httpsProxy, noProxy: entries?.filter(Boolean) } : null;
}

/** Straight from the file, since the browser starts before the configuration's code is loaded. It needs no password. */
export function readProxyRulesForStart(): ProxyRules | null {
  try {
    const { networkProxy } = readJsonFileSync(join(CONFIG_DIR, 'config.json')) as StoredConfig;
    if (networkProxy?.enabled !== true) return null;
    const { httpProxy, httpsProxy } = networkProxy;
    return toProxyRules({ ...networkProxy, httpProxy: httpProxy?.trim(), httpsProxy: httpsProxy?.trim() });
  } catch {
    // A file that is missing or damaged is dealt with when the configuration loads.
    return null;
  }
}
