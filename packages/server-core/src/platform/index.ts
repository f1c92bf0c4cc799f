export type * from './types.ts';
export { createConsoleLogger } from './console-logger.ts';
export { createDesktopPlatform, type DesktopPlatformOptions } from './desktop.ts';
export { createHeadlessPlatform } from './headless.ts';
