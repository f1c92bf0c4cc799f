import { isRecord } from '../../utils/is-record.ts';
import { debugLog } from '../debug-log.ts';
import { injectMetadataIntoToolSchema, type JsonObject } from '../metadata-fields.ts';
import { isRichToolDescriptionsEnabled } from '../settings.ts';

/** Where an API keeps a tool's name and schema: in the tool itself or in a record of it. */
interface ToolDefinition {
  holder: JsonObject;
  schema: unknown;
}

export function addMetadataToSchemas(
  label: string,
  tools: JsonObject[],
  define: (tool: JsonObject) => ToolDefinition | undefined,
): void {
  const isRich = isRichToolDescriptionsEnabled();
  let count = 0;
  for (const tool of tools) {
    const definition = define(tool);
    if (!definition || !isRecord(definition.schema)) continue;
    const { holder, schema } = definition;
    if (!isRich && !String(holder.name).startsWith('mcp__')) continue;
    Object.assign(schema, injectMetadataIntoToolSchema(schema));
    // Strict tools are refused without this member, and the two fields are declared ones.
    if (schema.additionalProperties === false && holder.strict !== true) delete schema.additionalProperties;
    count++;
  }
  if (count > 0) debugLog(`[${label} Schema] Added _intent and _displayName to ${count} tools`);
}
