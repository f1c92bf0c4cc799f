import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isRecord } from '../utils/is-record.ts';

const CONFIG_CACHE_TTL_MS = 100;

export interface InterceptorConfig {
  richToolDescriptions?: boolean;
  extendedPromptCache?: boolean;
  enable1MContext?: boolean;
}

let cached: { path: string; value: InterceptorConfig; readAt: number } | undefined;

/** The application's settings, read again for each request: a change reaches a running agent at once. */
export function getInterceptorConfig(): InterceptorConfig | undefined {
  const path = join(homedir(), '.velto', 'config.json');
  if (cached?.path === path && Date.now() - cached.readAt < CONFIG_CACHE_TTL_MS) return cached.value;
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (!isRecord(value)) return undefined;
    cached = { path, value, readAt: Date.now() };
    return value;
  } catch {
    return undefined;
  }
}

export const isRichToolDescriptionsEnabled = (): boolean => getInterceptorConfig()?.richToolDescriptions !== false;
export const isExtendedPromptCacheEnabled = (): boolean => getInterceptorConfig()?.extendedPromptCache === true;
export const is1MContextEnabled = (): boolean => getInterceptorConfig()?.enable1MContext !== false;
