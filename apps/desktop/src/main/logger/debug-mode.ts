/** Also decides what `--debug` alone can't: a run from the source tree is a development run. */
export function resolveDebugMode(
  argv: readonly string[] = process.argv,
  env: NodeJS.ProcessEnv = process.env,
): boolean {
  return argv.includes('--debug') || env['VELTO_IS_PACKAGED'] !== 'true';
}

export const isDebugMode: boolean = resolveDebugMode();

/**
 * A user who starts the application from a terminal wants no running commentary there, nor the price of one, unless
 * asked for.
 */
export const isVerbose: boolean = process.argv.includes('--debug');
