/** Given to the build. An entry without an address isn't drawn. */
export const OUTWARD_LINKS: Readonly<Record<'website' | 'community' | 'donation', string | undefined>> = {
  website: import.meta.env['RENDERER_WEBSITE_URL'] || undefined,
  community: import.meta.env['RENDERER_COMMUNITY_URL'] || undefined,
  donation: import.meta.env['RENDERER_DONATION_URL'] || undefined,
};
