/** Makes a name that a user chose safe as the name of a file on every system. */
export function sanitizeFilename(name: string): string {
  const safe = name
    .replace(/[\\/<>:"|?*]/g, '_')
    // oxlint-disable-next-line no-control-regex
    .replace(/[\0-\x1f]/g, '')
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+|[.\s]+$/g, '')
    .slice(0, 200);
  return safe || 'unnamed';
}
