import { isRecord } from '@velto/shared/utils/is-record';

/**
 * The library bends arguments to their schema, which helps with "5" for 5. But a model that passes false for a text
 * means "none", and the word "false" would be stored over what was there.
 */
export function refuseBooleansAsText(value: unknown, schema: unknown, path = 'arguments'): void {
  if (!isRecord(schema)) return;
  if (typeof value === 'boolean' && schema.type === 'string') throw new Error(`${path} must be a string`);
  if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) refuseBooleansAsText(item, schema.items, `${path}[${index}]`);
  } else if (isRecord(value) && isRecord(schema.properties)) {
    for (const [name, field] of Object.entries(value)) {
      refuseBooleansAsText(field, schema.properties[name], `${path}.${name}`);
    }
  }
}
