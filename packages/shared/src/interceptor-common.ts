import { readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** What the model said about a tool call: why it makes it, and a short title for it. */
export interface ToolMetadata {
  intent?: string;
  displayName?: string;
}

/** The last API error of a session, kept in its folder. */
export interface StoredApiError {
  status: number;
  statusText: string;
  message: string;
  timestamp: number;
}

const CONFIG_CACHE_TTL_MS = 100;
const MAX_ERROR_AGE_MS = 5 * 60_000;

function readJson<Value>(path: string): Value | undefined {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) as Value;
  } catch {
    return undefined;
  }
}

class ToolMetadataStore {
  /** Call ids are unique across sessions, so the entries of all folders fit into one map. */
  #entries = new Map<string, ToolMetadata>();

  get size() {
    return this.#entries.size;
  }

  get(toolCallId: string, sessionDir?: string): ToolMetadata | undefined {
    const known = this.#entries.get(toolCallId);
    if (known || !sessionDir) return known;
    const found = readJson<Record<string, ToolMetadata>>(join(sessionDir, 'tool-metadata.json'))?.[toolCallId];
    if (found) this.#entries.set(toolCallId, found);
    return found;
  }
}

export const toolMetadataStore = new ToolMetadataStore();

/** Takes the session's stored error: a second call finds none. */
export function getLastApiError(sessionDir?: string): StoredApiError | undefined {
  if (!sessionDir) return undefined;
  const path = join(sessionDir, 'api-error.json');
  const error = readJson<StoredApiError>(path);
  if (!error) return undefined;
  rmSync(path, { force: true });
  return Date.now() - error.timestamp < MAX_ERROR_AGE_MS ? error : undefined;
}

interface InterceptorConfig {
  richToolDescriptions?: boolean;
  extendedPromptCache?: boolean;
  enable1MContext?: boolean;
}

let cachedConfig: { value: InterceptorConfig; readAt: number } | undefined;

export function getInterceptorConfig(): InterceptorConfig | undefined {
  if (cachedConfig && Date.now() - cachedConfig.readAt < CONFIG_CACHE_TTL_MS) return cachedConfig.value;
  const value = readJson<InterceptorConfig>(join(homedir(), '.velto', 'config.json'));
  if (value) cachedConfig = { value, readAt: Date.now() };
  return value;
}

export const isExtendedPromptCacheEnabled = () => getInterceptorConfig()?.extendedPromptCache === true;
