export { getBashRejectionReason, isReadOnlyBashCommandWithConfig, validateCommandLine } from './decide.ts';
export { formatBashRejectionMessage, formatPermissionGuidance, isKnownBashParserTokenizerBug } from './format.ts';
export { analyzePatternMismatch, generateMismatchSuggestion } from './mismatch.ts';
export { findBlockedCommandHint, findRelevantPatterns } from './no-safe-pattern.ts';
export type { BashRejectionReason, MismatchAnalysis } from './types.ts';
export { looksLikeCmdBuiltin, normalizeWindowsPathsForBashParser } from './windows.ts';
export { extractBashWriteTarget, getPathHint } from './write-target.ts';
