/*
 * Reads config.json and answers from it whether each of three features is on. The answers share a
 * cache of 100 ms, so questions asked in quick succession cost one read of the file.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { defaultOf, isSwitchValue, type Switches } from '../protocol/switches.ts';
import { isRecord } from '../utils/is-record.ts';

const CONFIG_CACHE_TTL_MS = 100;

type InterceptorConfig = Partial<Pick<Switches, 'richToolDescriptions' | 'extendedPromptCache' | 'enable1MContext'>>;

let cached: { path: string; value: InterceptorConfig; readAt: number } | undefined;

/** The application's settings, read again for each request: a change reaches a running agent at once. */
export function getInterceptorConfig(): InterceptorConfig | undefined {
  const path = join(process.env.VELTO_CONFIG_DIR || join(homedir(), '.velto'), 'config.json');
  // The path is compared too: after a change of VELTO_CONFIG_DIR the other folder's values must
  // not be used.
  if (cached?.path === path && Date.now() - cached.readAt < CONFIG_CACHE_TTL_MS) return cached.value;
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (!isRecord(value)) return undefined;
    cached = { path, value, readAt: Date.now() };
    return value;
  } catch {
    // A missing or half-written file is not remembered, so the next question tries again; until
    // then the defaults hold.
    return undefined;
  }
}

function isOn(key: keyof InterceptorConfig): boolean {
  const stored = getInterceptorConfig()?.[key];
  return isSwitchValue(key, stored) ? stored : defaultOf(key);
}

export const isRichToolDescriptionsEnabled = (): boolean => isOn('richToolDescriptions');
export const isExtendedPromptCacheEnabled = (): boolean => isOn('extendedPromptCache');
export const is1MContextEnabled = (): boolean => isOn('enable1MContext');
