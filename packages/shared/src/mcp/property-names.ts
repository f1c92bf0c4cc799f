/*
 * Walks a tool's JSON schema and reports the properties whose names the pattern rejects, each with
 * the path that leads to it.
 */
import { isRecord } from '../utils/is-record.ts';

/** What model providers accept as the name of a tool's argument. */
export const ANTHROPIC_PROPERTY_NAME_PATTERN = /^[a-zA-Z0-9_.-]{1,64}$/;

interface InvalidProperty {
  path: string;
  key: string;
}

const below = (path: string, name: string) => (path ? `${path}.${name}` : name);

/**
 * A key `a b` in the items of an array `rows` is reported at `rows[].a b`. A branch ends where the
 * schema is no record, as with `additionalProperties: false`.
 */
export function findInvalidProperties(schema: unknown, path = ''): InvalidProperty[] {
  if (!isRecord(schema)) return [];
  const properties = isRecord(schema.properties) ? Object.entries(schema.properties) : [];
  return [
    ...properties.flatMap(([key, property]) => [
      ...(ANTHROPIC_PROPERTY_NAME_PATTERN.test(key) ? [] : [{ path: below(path, key), key }]),
      ...findInvalidProperties(property, below(path, key)),
    ]),
    ...findInvalidProperties(schema.items, `${path}[]`),
    ...findInvalidProperties(schema.additionalProperties, below(path, '<additionalProperties>')),
  ];
}
