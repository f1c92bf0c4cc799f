export { setFetcherPlatform } from './fetcher-platform.ts';
export { getModelRefreshService, initModelRefreshService } from './model-refresh-service.ts';
