import { setPowerShellValidatorRoot } from '@velto/shared/permissions/commands/powershell/index';
import { ensureDefaultPermissions } from '@velto/shared/permissions/rules/permissions-defaults';
import { ensureConfigDefaults, ensureConfigDir } from '@velto/shared/config/defaults';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { ensurePresetThemes } from '@velto/shared/config/themes/theme-files';
import { initializeDocs } from '@velto/shared/docs/builtin';
import { ensureToolIcons } from '@velto/shared/icons/tool-icons';
import { initializeReleaseNotes } from '@velto/shared/release-notes/release-notes';
import { getBundledAssetsDir } from '@velto/shared/utils/paths';
import type { PlatformServices } from '../platform/types.ts';

const ARTIFACTS: Readonly<Record<string, () => void>> = {
  'config defaults': ensureConfigDefaults,
  docs: initializeDocs,
  'release notes': initializeReleaseNotes,
  'tool icons': ensureToolIcons,
  themes: ensurePresetThemes,
  permissions: ensureDefaultPermissions,
  'PowerShell parser': () => setPowerShellValidatorRoot(getBundledAssetsDir('.') ?? process.cwd()),
};

/** Puts the built-in files where the application and its agents look for them. */
export function bootstrapConfigArtifacts({ logger }: Pick<PlatformServices, 'logger'>): void {
  ensureConfigDir();
  for (const [name, install] of Object.entries(ARTIFACTS)) {
    try {
      install();
    } catch (error) {
      // Older copies, or the built-in values, serve as well.
      logger.warn(`[bootstrap] Could not install ${name}:`, error);
    }
  }
}

/** A damaged file is copied aside before it is replaced; when that fails, so does the start. */
export function ensureGlobalConfigExists({ logger }: Pick<PlatformServices, 'logger'>): void {
  const wasMissing = ensureStoredConfig();
  logger.info(wasMissing ? '[bootstrap] Initialized missing global config' : '[bootstrap] Global config found');
}
