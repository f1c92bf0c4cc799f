import { join } from 'node:path';

/** The desktop application's folder: `resources` and the built pages lie in it. */
export const APP_FOLDER: string = join(import.meta.dirname, '..', '..', '..');
/** Holds `apps`, `packages` and the libraries, in a release too. */
export const PROJECT_ROOT: string = join(APP_FOLDER, '..', '..');
export const PAGES_FOLDER: string = join(APP_FOLDER, 'dist', 'renderer');
export const BRIDGE_FILE: string = join(APP_FOLDER, 'dist', 'bridge.js');
export const isPackaged: boolean = process.env['VELTO_IS_PACKAGED'] === 'true';
