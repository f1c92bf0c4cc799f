import type { ThemeFile } from '@velto/shared/config/themes/theme';

/** The theme's ground and its accent, as the window would show them now. */
export function ThemeSwatch({ theme, isDark }: { theme: ThemeFile; isDark: boolean }) {
  const { paper, background, accent } = isDark ? { ...theme, ...theme.dark } : theme;
  return (
    <span
      aria-hidden
      className="ring-line-strong flex size-4 shrink-0 items-center justify-center rounded-full ring-1"
      style={{ background: paper ?? background }}
    >
      <span className="size-1.5 rounded-full" style={{ background: accent }} />
    </span>
  );
}
