import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import { getAppVersion } from '@velto/shared/version';
import { mainLog } from '../logger/index.ts';

interface ToolPlaces {
  /** Holds `resources`. */
  base: string;
  /** Holds `packages`. */
  appRoot: string;
  isPackaged: boolean;
  platform: string;
  arch: string;
}

/** The variables by which agents' shells and scripts find the tools that come with the application. */
export function toolEnvironment(
  { base, appRoot, isPackaged, platform, arch }: ToolPlaces,
  path: string,
  exists: (file: string) => boolean,
): Record<string, string> {
  const ending = platform === 'win32' ? '.exe' : '';
  const binFolder = join(base, 'resources', 'bin');
  const uvFolder = join(binFolder, `${platform}-${arch}`);
  const uv = join(uvFolder, `uv${ending}`);
  const runtime = join(appRoot, 'vendor', 'node', `node${ending}`);
  // A release runs no script with a bare command, so there the user's own uv is named by its path.
  const usersUv = isPackaged ? path.split(delimiter).map((folder) => join(folder, `uv${ending}`)) : [];
  const reference = isPackaged ? base : join(appRoot, 'apps', 'desktop');
  const docs = join(reference, 'resources', 'docs', 'velto-cli.md');
  return {
    VELTO_IS_PACKAGED: String(isPackaged),
    VELTO_RESOURCES_BASE: base,
    VELTO_APP_ROOT: appRoot,
    VELTO_UV: [uv, ...usersUv.filter(isAbsolute)].find(exists) ?? 'uv',
    ...(exists(runtime) ? { VELTO_SCRIPT_RUNTIME: runtime } : {}),
    VELTO_SCRIPTS: join(base, 'resources', 'scripts'),
    VELTO_COMMANDS_ENTRY: join(appRoot, 'packages', 'velto-agents-commands', 'src', 'main.ts'),
    VELTO_CLI_ENTRY: join(appRoot, 'packages', 'velto-cli', 'src', 'cli.ts'),
    VELTO_COMMANDS_DOC_PATH: docs,
    VELTO_CLI_DOC_PATH: docs,
    VELTO_AGENT_VERSION: getAppVersion(),
    // A relaunched application inherits the folders from the run before.
    PATH: [...new Set([binFolder, uvFolder, ...path.split(delimiter)])].filter(Boolean).join(delimiter),
  };
}

/** Every process that the application starts later inherits this. */
export function setUpTools(places: Pick<ToolPlaces, 'base' | 'appRoot' | 'isPackaged'>): void {
  const { platform, arch } = process;
  const variables = toolEnvironment({ ...places, platform, arch }, process.env['PATH'] ?? '', existsSync);
  Object.assign(process.env, variables);
  if (variables['VELTO_UV'] !== 'uv') return;
  const text = 'Bundled uv binary missing, CLI document tools may fail unless uv is available on PATH.';
  mainLog.warn(text, { usingVeltoUv: 'uv' });
}
