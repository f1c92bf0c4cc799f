export { looksLikePowerShell, unwrapPowerShellCommand } from './looks-like.ts';
export { isPowerShellAvailable, parseCommand, setPowerShellValidatorRoot } from './run-parser.ts';
export { extractPowerShellReadTarget, extractPowerShellWriteTarget } from './targets.ts';
export { commandMatchesAnyPattern, validatePowerShellCommand } from './validate.ts';
