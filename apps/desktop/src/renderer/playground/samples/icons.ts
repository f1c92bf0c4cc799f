const BUNDLED = import.meta.glob<string>(
  '../../../../resources/tool-icons/{git,npm,docker,github,kubernetes,postgresql,sentry,stripe}.*',
  {
    eager: true,
    query: '?inline',
    import: 'default',
  },
);

export function createCircleIcon(color: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><circle cx="12" cy="12" r="10" fill="${color}"/></svg>`;
  return `data:image/svg+xml;base64,${btoa(svg)}`;
}

/** The icon that ships with the application, or a circle where there is none. */
export function sampleIcon(name: string, color = '#10B981'): string {
  const found = Object.entries(BUNDLED).find(([path]) => path.includes(`/${name.toLowerCase()}.`));
  return found?.[1] ?? createCircleIcon(color);
}
