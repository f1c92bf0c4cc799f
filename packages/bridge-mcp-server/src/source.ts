import { join } from 'node:path';
import { readJsonFileSync } from '@velto/shared/utils/disk/files';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { z } from 'zod';

const BridgeSourceSchema = z.object({
  slug: z.string().regex(/^[\w-]+$/),
  name: z.string(),
  baseUrl: z.string(),
  authType: z.string(),
  authScheme: z.string().optional(),
  headerName: z.string().optional(),
  queryParam: z.string().optional(),
  defaultHeaders: z.record(z.string(), z.string()).optional(),
  workspaceId: z.string(),
  guideRaw: z.string().optional(),
});
export type BridgeSource = z.infer<typeof BridgeSourceSchema>;

const ConfigSchema = z.object({ sources: z.array(BridgeSourceSchema).default([]) });
const CacheSchema = z.object({ value: z.string(), expiresAt: z.number().optional() });

export const readSources = (path: string): BridgeSource[] => ConfigSchema.parse(readJsonFileSync(path)).sources;

/** Read at every call, so that a renewed credential counts at once. Empty when there is none. */
export function readCredential({ workspaceId, slug }: BridgeSource): string {
  try {
    const path = join(CONFIG_DIR, 'workspaces', workspaceId, 'sources', slug, '.credential-cache.json');
    const { value, expiresAt = Infinity } = CacheSchema.parse(readJsonFileSync(path));
    return expiresAt < Date.now() ? '' : value;
  } catch {
    return '';
  }
}
