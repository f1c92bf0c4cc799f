/** What the host shares with the interceptor in its agents' processes: files in the session folders, and settings. */
export { toolMetadataStore, type ToolMetadata } from './interceptor/tool-metadata-store.ts';
export { getLastApiError, type StoredApiError } from './interceptor/stored-error.ts';
export { is1MContextEnabled, isExtendedPromptCacheEnabled } from './interceptor/settings.ts';
