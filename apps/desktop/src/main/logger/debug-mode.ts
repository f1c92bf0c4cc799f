/** Also decides what `--debug` alone can't: a run from the source tree is a development run. */
export function resolveDebugMode(argv: readonly string[], env: NodeJS.ProcessEnv): boolean {
  return argv.includes('--debug') || env['VELTO_IS_PACKAGED'] !== 'true';
}

export const isDebugMode: boolean = resolveDebugMode(process.argv, process.env);

/** A user who starts the application from a terminal wants no running commentary there, unless asked for. */
export const isVerbose: boolean = process.argv.includes('--debug');
