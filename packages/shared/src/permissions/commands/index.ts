export * from './bash/index.ts';
export * from './powershell/index.ts';
export * from './rejection/index.ts';
export type * from './types.ts';
export { ADVICE_TIME_MS, CHECK_TIME_MS, withinTime } from './within-time.ts';
