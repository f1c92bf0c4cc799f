import { z } from 'zod';

/** One `permissions.json`; the application's, a workspace's and a source's file share this form. */
export const PatternSchema = z.union([z.string(), z.object({ pattern: z.string(), comment: z.string().optional() })]);

export const ApiEndpointRuleSchema = z.object({
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS']),
  /** A regular expression that is searched in the call's path. */
  path: z.string(),
  comment: z.string().optional(),
});

export const BlockedCommandHintSchema = z.object({
  command: z.string(),
  reason: z.string(),
  context: z.string().optional(),
  tryInstead: z.array(z.string()).optional(),
  example: z.string().optional(),
  /** The hint is for commands that do not match this expression. */
  whenNotMatching: z.string().optional(),
});

const DENIALS = {
  deniedBashPatterns: z.array(PatternSchema).optional(),
  deniedMcpPatterns: z.array(PatternSchema).optional(),
};

export const PermissionsConfigSchema = z.object({
  /** "YYYY-MM-DD"; compared as plain text. */
  version: z.string().optional(),
  allowedBashPatterns: z.array(PatternSchema).optional(),
  allowedMcpPatterns: z.array(PatternSchema).optional(),
  ...DENIALS,
  /**
   * What the user denies rule by rule, while the switch for all rules overrules it. An older version would take a list
   * that it does not know for a slip, unless its name begins with a sign.
   */
  _singleChoices: z.object({ areAllDenied: z.boolean(), ...DENIALS }).optional(),
  allowedApiEndpoints: z.array(ApiEndpointRuleSchema).optional(),
  allowedWritePaths: z.array(PatternSchema).optional(),
  blockedTools: z.array(PatternSchema).optional(),
  blockedCommandHints: z.array(BlockedCommandHintSchema).optional(),
});

export type PermissionPattern = z.infer<typeof PatternSchema>;
export type ApiEndpointRule = z.infer<typeof ApiEndpointRuleSchema>;
export type BlockedCommandHint = z.infer<typeof BlockedCommandHintSchema>;
export type PermissionsConfigFile = z.infer<typeof PermissionsConfigSchema>;
