/*
 * Takes the app's version from the package's own package.json.
 */
import manifest from '../package.json' with { type: 'json' };

export const APP_VERSION: string = manifest.version;

export function getAppVersion(): string {
  return APP_VERSION;
}
