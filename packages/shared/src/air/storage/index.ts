export * from './answers.ts';
export * from './assets.ts';
export * from './canvases.ts';
export * from './logs.ts';
export * from './moving.ts';
export * from './paths.ts';
export { isStoredCanvas, toCanvas } from './canvas-record.ts';
