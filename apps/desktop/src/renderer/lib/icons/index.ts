export {
  clearIconCaches,
  clearSkillIconCaches,
  clearSourceIconCaches,
  followIconChanges,
  logoUrlCache,
} from './entity-icons.ts';
export * from './icon-strings.ts';
export { getForegroundColor, svgToThemedDataUrl, themeSvgContent } from './svg.ts';
export * from './use-entity-icon.ts';
export * from './use-workspace-icons.ts';
