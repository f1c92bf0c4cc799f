import { isRecord } from '../../utils/is-record.ts';
import type { LlmConnection } from './llm-connections.ts';

const TEXTS: ReadonlySet<string> = new Set([
  'name',
  'providerType',
  'type',
  'authType',
  'baseUrl',
  'defaultModel',
  'modelSelectionMode',
  'piAuthProvider',
]);

/**
 * The connections of `config.json` as far as they are sound. The start brings their models up to date before anything
 * else, so one slip of a person's hand in this list would keep the application from starting.
 */
export function readConnections(stored: unknown): LlmConnection[] {
  const list: unknown[] = Array.isArray(stored) ? stored : [];
  return list.filter(isNamed).map((connection) => {
    const fields = Object.entries(connection).flatMap(([field, value]) => {
      const usable = field === 'models' && Array.isArray(value) ? value.filter(isModel) : value;
      return isUsable(field, usable) ? [[field, usable]] : [];
    });
    return Object.fromEntries(fields) as LlmConnection;
  });
}

const isNamed = (value: unknown): value is { slug: string } =>
  isRecord(value) && typeof value.slug === 'string' && value.slug !== '';

const isModel = (value: unknown): boolean =>
  typeof value === 'string' ||
  (isRecord(value) &&
    typeof value.id === 'string' &&
    [value.name, value.shortName, value.description].every((text) => text == null || typeof text === 'string'));

/** Null stands for a field that was taken away. */
function isUsable(field: string, value: unknown): boolean {
  if (value === null) return true;
  if (TEXTS.has(field)) return typeof value === 'string';
  if (field === 'models') return Array.isArray(value);
  return field !== 'customEndpoint' || isRecord(value);
}
