/** The canvas as engine and windows both know it. Nothing here touches a file. */
export * from './canvas.ts';
export * from './changes.ts';
export * from './edits.ts';
export * from './history.ts';
export * from './layout.ts';
export * from './markers.ts';
export * from './order.ts';
export * from './process.ts';
export * from './search.ts';
export * from './settings.ts';
export * from './texts.ts';
export type * from './types.ts';
