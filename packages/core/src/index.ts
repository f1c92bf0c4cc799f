export * from './annotation.ts';
export * from './attachment.ts';
export * from './message.ts';
export * from './token-usage.ts';
export * from './path-segment.ts';
