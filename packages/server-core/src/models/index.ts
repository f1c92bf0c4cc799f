export { setFetcherPlatform } from './fetcher-platform.ts';
export { getModelRefreshService, initModelRefreshService, ModelRefreshService } from './model-refresh-service.ts';
