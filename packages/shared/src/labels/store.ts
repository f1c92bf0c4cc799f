// The labels of a workspace on disk; what needs no file is in tree.ts.
export * from './operations.ts';
export * from './task-labels.ts';
export * from './unknown-labels.ts';
