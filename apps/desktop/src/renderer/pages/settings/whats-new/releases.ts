/**
 * One entry of the release notes, which are split at lines of "---".
 */
export interface Release {
  /** With its "v"; empty for notes without a heading. */
  version: string;
  title: string;
  body: string;
}

/**
 * "# v1.2.0 — Faster start" gives the version "1.2.0" and the title "Faster start"; the "v" is put
 * back later.
 */
const HEADING = /^#\s+v?(\d[^\s—-]*)\s*[—-]?\s*(.*)$/;

function parseRelease(text: string): Release {
  const [first = '', ...rest] = text.split('\n');
  const [, version, title = ''] = HEADING.exec(first.trim()) ?? [];
  if (!version) return { version: '', title: '', body: text };
  return { version: `v${version}`, title, body: rest.join('\n').trim() };
}

export const parseReleases = (notes: string): Release[] =>
  notes
    .trim()
    .split('\n---\n')
    .map((text) => parseRelease(text.trim()))
    .filter(({ body }) => body);
