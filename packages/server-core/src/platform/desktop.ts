/*
 * Builds the platform services of the desktop application from what its host passes in, and adds
 * the image processor itself.
 */
import { createImageProcessor } from './image-processor.ts';
import type { Logger, PlatformServices } from './types.ts';

/** What the desktop host knows of its application and shell. */
export interface DesktopPlatformOptions {
  appRootPath: string;
  resourcesPath: string;
  isPackaged: boolean;
  appVersion: string;
  logger: Logger;
  scopedLoggers?: PlatformServices['scopedLoggers'];
  isDebugMode: boolean;
  shell: Required<Pick<PlatformServices, 'openExternal' | 'openPath' | 'showItemInFolder' | 'quit' | 'systemDarkMode'>>;
  getLogFilePath?: () => string | undefined;
  captureError?: (error: Error) => void;
}

export function createDesktopPlatform({ shell, ...values }: DesktopPlatformOptions): PlatformServices {
  // The shell's members end up beside the other values, where callers test for them one by one.
  return { ...values, ...shell, imageProcessor: createImageProcessor() };
}
