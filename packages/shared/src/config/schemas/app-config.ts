/*
 * Describes the shape of the stored configuration with zod: connections, workspaces, switches and
 * the remaining top-level settings. The smaller schemas are nested in `StoredConfigSchema`, and
 * the switches are generated from the shared `SWITCHES` table, so a new row there needs no change
 * here. Many fields accept null as well as being absent.
 */
import { z } from 'zod';
import { type SwitchKey, type SwitchRow, SWITCHES } from '../../protocol/switches.ts';
import { THINKING_LEVEL_IDS } from '../models/thinking.ts';

/** Keys that a schema doesn't name are the user's own or a newer version's, and are never reported. */
export const LlmProviderTypeSchema = z.enum(['anthropic', 'pi', 'pi_compat', 'cursor']);

export const LlmAuthTypeSchema = z.enum([
  'api_key',
  'api_key_with_endpoint',
  'bearer_token',
  'oauth',
  'iam_credentials',
  'service_account_file',
  'environment',
  'none',
]);

export const CustomEndpointSchema = z.object({
  api: z.enum(['anthropic-messages', 'openai-completions', 'openai-responses']),
  supportsImages: z.boolean().optional(),
});

/**
 * A model is either a bare id or an object with an `id`, whose further keys are kept. Nothing here
 * ties `authType` to `baseUrl` or to the provider, so such combinations aren't checked.
 */
export const LlmConnectionSchema = z.object({
  slug: z.string().min(1),
  name: z.string().optional(),
  providerType: LlmProviderTypeSchema,
  authType: LlmAuthTypeSchema,
  baseUrl: z.string().nullish(),
  models: z.array(z.union([z.string(), z.looseObject({ id: z.string() })])).nullish(),
  defaultModel: z.string().nullish(),
  customEndpoint: CustomEndpointSchema.nullish(),
});

export const WorkspaceSchema = z.object({
  id: z.string().min(1),
  name: z.string(),
  rootPath: z.string().min(1),
  createdAt: z.number().optional(),
  lastAccessedAt: z.number().optional(),
  iconUrl: z.string().nullish(),
  remoteServer: z.object({ url: z.string().min(1), remoteWorkspaceId: z.string() }).nullish(),
});

/**
 * A row that lists its values accepts only those. Otherwise the type of the fallback decides:
 * `false` gives a boolean, and a text gives any string.
 */
const schemaOf = ({ fallback, values }: SwitchRow) => {
  if (values) return z.enum(values);
  return typeof fallback === 'boolean' ? z.boolean() : z.string();
};

const switches = Object.entries<SwitchRow>(SWITCHES).map(([key, row]) => [key, schemaOf(row).optional()]);

/**
 * Only `workspaces` is required, though it may be empty. The older level "think" is accepted here,
 * although `isValidThinkingLevel` rejects it, so a file that still has it passes. A port may be 0
 * to 65535. The switches are spread first, so a key named below would win over a switch of the
 * same name.
 */
export const StoredConfigSchema = z.object({
  ...(Object.fromEntries(switches) as Record<SwitchKey, z.ZodType>),
  workspaces: z.array(WorkspaceSchema),
  activeWorkspaceId: z.string().nullish(),
  activeSessionId: z.string().nullish(),
  llmConnections: z.array(LlmConnectionSchema).optional(),
  defaultLlmConnection: z.string().nullish(),
  defaultThinkingLevel: z.enum([...THINKING_LEVEL_IDS, 'think']).optional(),
  setupDeferred: z.boolean().optional(),
  olderModelsMoved: z.boolean().optional(),
  networkProxy: z
    .object({
      enabled: z.boolean(),
      httpProxy: z.string().optional(),
      httpsProxy: z.string().optional(),
      noProxy: z.string().optional(),
    })
    .nullish(),
  serverConfig: z.object({ enabled: z.boolean(), port: z.number().int().min(0).max(65_535) }).nullish(),
});
