export { clearIconCaches, followIconChanges, logoUrlCache } from './entity-icons.ts';
export * from './icon-strings.ts';
export * from './use-entity-icon.ts';
export * from './use-workspace-icons.ts';
