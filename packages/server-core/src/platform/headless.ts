/*
 * Builds the platform services from environment variables, with fallbacks in the working
 * directory, a console logger and an image processor. None of the members that need a desktop
 * shell are set.
 */
import { join } from 'node:path';
import { createConsoleLogger } from './console-logger.ts';
import { createImageProcessor } from './image-processor.ts';
import type { PlatformServices } from './types.ts';

/** The platform of a server without windows; its settings are environment variables, read once. */
export function createHeadlessPlatform(options: { appVersion?: string } = {}): PlatformServices {
  const logger = createConsoleLogger();
  // Just the exact text "true" counts; with anything else the server is in debug mode.
  const isPackaged = process.env.VELTO_IS_PACKAGED === 'true';
  return {
    appRootPath: process.env.VELTO_APP_ROOT || process.cwd(),
    resourcesPath: process.env.VELTO_RESOURCES_PATH || join(process.cwd(), 'resources'),
    isPackaged,
    appVersion: process.env.VELTO_VERSION || options.appVersion || '0.0.0-dev',
    imageProcessor: createImageProcessor(),
    logger,
    isDebugMode: process.env.VELTO_DEBUG === 'true' || !isPackaged,
    captureError: (error) => logger.error('[captureError]', error.message, error.stack),
  };
}
