export * from './large-response/base64.ts';
export * from './large-response/binary.ts';
export * from './large-response/files.ts';
export * from './large-response/guard.ts';
export * from './large-response/json-assets.ts';
export * from './large-response/long-text.ts';
