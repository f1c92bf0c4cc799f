export { isCmdletName, looksLikePowerShell, unwrapPowerShellCommand } from './looks-like.ts';
export { isPowerShellAvailable, parseCommand, setPowerShellValidatorRoot } from './run-parser.ts';
export { extractPowerShellReadTarget, extractPowerShellWriteTarget, WRITE_CMDLETS } from './targets.ts';
export { commandMatchesAnyPattern, validatePowerShellCommand } from './validate.ts';
