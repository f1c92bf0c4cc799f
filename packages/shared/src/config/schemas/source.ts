/*
 * Describes the configuration of a source: common fields plus one optional block for each type.
 * The blocks are checked on their own, and nothing compares `type` with the block that is present.
 * The slug must be non-empty, and a cost per call must be above zero, so a free source leaves it
 * out. For `said` only being a record is checked, not the fields that its type promises.
 */
import type { Said } from '@velto/core/said';
import { z } from 'zod';
import { isRecord } from '../../utils/is-record.ts';

const text = z.string().optional();
const texts = z.array(z.string()).optional();
const textMap = z.record(z.string(), z.string()).optional();

export const SourceTypeSchema = z.enum(['mcp', 'api', 'local', 'browser']);

/**
 * With "stdio" the command is required, and with another transport or none the URL is. Only a
 * missing value fails this check; an empty string gets through.
 */
export const McpSourceConfigSchema = z
  .object({
    transport: z.enum(['http', 'sse', 'stdio']).optional(),
    url: text,
    headers: textMap,
    headerNames: texts,
    authType: z.enum(['oauth', 'bearer', 'none']).optional(),
    clientId: text,
    command: text,
    args: texts,
    env: textMap,
  })
  .refine((mcp) => (mcp.transport === 'stdio' ? mcp.command : mcp.url) !== undefined, {
    error: 'An MCP source needs a "url", or with the transport "stdio" a "command"',
  });

/**
 * The addresses and the client id are required; the secret isn't, so a client without one is
 * valid.
 */
export const ApiOAuthConfigSchema = z.object({
  authorizationUrl: z.string(),
  tokenUrl: z.string(),
  clientId: z.string(),
  clientSecret: text,
  scopes: texts,
  audience: text,
  extraParams: textMap,
});

/**
 * The body may be any value, as its form depends on the service.
 */
const TestEndpointSchema = z.object({
  method: z.string(),
  path: z.string(),
  body: z.unknown().optional(),
  headers: textMap,
});

/**
 * Only the path is required. The schema fills in no defaults, so code that reads it must cope with
 * the other fields being absent.
 */
const RenewEndpointSchema = z.object({
  path: z.string(),
  method: text,
  headers: textMap,
  body: z.unknown().optional(),
  tokenField: text,
  expiresInField: text,
  fallbackTtlSecs: z.number().optional(),
});

/**
 * Only the base address and `authType` are required. The fields that go with a certain way of
 * signing in are all optional, so "header" without a `headerName` passes here and has to be
 * handled by the reader.
 */
export const ApiSourceConfigSchema = z.object({
  baseUrl: z.string(),
  authType: z.enum(['bearer', 'header', 'query', 'basic', 'oauth', 'none']),
  headerName: text,
  headerNames: texts,
  queryParam: text,
  authScheme: text,
  defaultHeaders: textMap,
  testEndpoint: TestEndpointSchema.optional(),
  renewEndpoint: RenewEndpointSchema.optional(),
  oauth: ApiOAuthConfigSchema.optional(),
  googleService: text,
  googleScopes: texts,
  googleOAuthClientId: text,
  googleOAuthClientSecret: text,
  slackService: text,
  slackUserScopes: texts,
  microsoftService: text,
  microsoftScopes: texts,
});

export const LocalSourceConfigSchema = z.object({ path: z.string() });

export const BrowserOperationSchema = z.object({ name: z.string(), description: z.string(), expect: text });

/**
 * A browser source may have no operations yet; each one that it has needs a name and a
 * description.
 */
export const BrowserSourceConfigSchema = z.object({
  startUrl: z.string(),
  signedInMarker: text,
  operations: z.array(BrowserOperationSchema).optional(),
});

/** Written by hand in some files; nothing reads it. */
export const SourceBrandSchema = z.looseObject({});

/** A new source may lack the block of its type until the user has filled it in. */
export const FolderSourceConfigSchema = z.object({
  id: text,
  name: z.string().min(1),
  slug: z.string().regex(/^[a-z0-9-]+$/, 'A slug has only lowercase letters, digits and hyphens'),
  enabled: z.boolean().optional(),
  provider: text,
  type: SourceTypeSchema,
  createdAt: z.number().optional(),
  updatedAt: z.number().optional(),
  mcp: McpSourceConfigSchema.optional(),
  api: ApiSourceConfigSchema.optional(),
  local: LocalSourceConfigSchema.optional(),
  browser: BrowserSourceConfigSchema.optional(),
  brand: SourceBrandSchema.optional(),
  tagline: text,
  icon: text,
  isAuthenticated: z.boolean().optional(),
  connectionStatus: z.enum(['connected', 'needs_auth', 'failed', 'untested', 'local_disabled']).optional(),
  connectionError: text,
  said: z.custom<Said>(isRecord).optional(),
  lastTestedAt: z.number().optional(),
  costPerCallUsd: z.number().positive().optional(),
});
