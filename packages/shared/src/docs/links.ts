/** Off until there is an online documentation to link to; every help link asks this first. */
export const DOCS_LINKS_ENABLED: boolean = false;

export type DocFeature =
  | 'sources'
  | `sources-${string}`
  | 'automations'
  | 'labels'
  | 'statuses'
  | 'skills'
  | 'preferences';

const DOCS_HOST = 'https://docs.velto.example';

export function getDocUrl(feature: DocFeature): string {
  return `${DOCS_HOST}/${feature}`;
}
