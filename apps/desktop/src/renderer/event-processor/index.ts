export * from './helpers.ts';
export * from './process-event.ts';
export * from './question-events.ts';
export * from './types.ts';
export * from './use-event-processor.ts';
