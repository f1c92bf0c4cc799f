import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { CONFIG_DIR } from '../utils/paths.ts';
import { STATIC_PROVIDER_DOMAINS } from './logo-url.ts';

const PROVIDER_DOMAINS_CACHE_PATH = join(CONFIG_DIR, 'provider-domains.json');

let providerDomains: Map<string, string> | undefined;

export function getProviderDomain(provider: string): string | undefined {
  providerDomains ??= new Map([...loadProviderDomainsCache(), ...STATIC_PROVIDER_DOMAINS]);
  return providerDomains.get(provider.toLowerCase());
}

function loadProviderDomainsCache(): [string, string][] {
  try {
    const cache = readJsonFileSync(PROVIDER_DOMAINS_CACHE_PATH);
    const entries = Object.entries(isRecord(cache) ? cache : {});
    const domains = entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string');
    if (domains.length > 0) debug(`[logo] Loaded ${domains.length} cached provider domains`);
    return domains;
  } catch {
    return [];
  }
}
