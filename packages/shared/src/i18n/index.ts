export * from './date-locale.ts';
export * from './instance.ts';
export * from './languages.ts';
export * from './registry.ts';
export * from './setup.ts';
