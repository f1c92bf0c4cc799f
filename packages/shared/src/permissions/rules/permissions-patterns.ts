import { attempt } from '@velto/core/attempt';
import type { PermissionPattern, PermissionsConfigFile } from './permissions-schema.ts';

/** Undefined for a text that is no regular expression. */
export function validateRegex(pattern: string): RegExp | undefined {
  return attempt(() => new RegExp(pattern));
}

/** One text for each expression that doesn't compile, beginning with its place in the file. */
export function validatePermissionsConfig(config: PermissionsConfigFile): string[] {
  const { allowedBashPatterns, allowedMcpPatterns, allowedApiEndpoints, blockedCommandHints } = config;
  return [
    ...findInvalid('allowedBashPatterns', '', allowedBashPatterns?.map(patternText)),
    ...findInvalid('allowedMcpPatterns', '', allowedMcpPatterns?.map(patternText)),
    ...findInvalid(
      'allowedApiEndpoints',
      '.path',
      allowedApiEndpoints?.map(({ path }) => path),
    ),
    ...findInvalid(
      'blockedCommandHints',
      '.whenNotMatching',
      blockedCommandHints?.map((hint) => hint.whenNotMatching),
    ),
  ];
}

/** Apart from the others: they are no reason to replace the file, which would take all its denials away. */
export function findInvalidDenials({ deniedBashPatterns, deniedMcpPatterns }: PermissionsConfigFile): string[] {
  return [
    ...findInvalid('deniedBashPatterns', '', deniedBashPatterns?.map(patternText)),
    ...findInvalid('deniedMcpPatterns', '', deniedMcpPatterns?.map(patternText)),
  ];
}

export function patternText(entry: PermissionPattern): string {
  return typeof entry === 'string' ? entry : entry.pattern;
}

/**
 * Such a rule holds only where the walls do, since all that it says of a program is its name: inside them it can change
 * nothing, whatever it is told.
 */
export const needsWalls = ({ source }: { source: string }): boolean => source.includes('(?<confined>');

function findInvalid(list: string, field: string, patterns: (string | undefined)[] = []): string[] {
  return patterns.flatMap((pattern, index) =>
    !pattern || validateRegex(pattern) ? [] : [`${list}[${index}]${field}: Invalid regex pattern: ${pattern}`],
  );
}
