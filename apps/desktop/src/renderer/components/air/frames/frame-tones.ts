/**
 * Turns a frame's tone into a colour: a known name gives its built-in one, a missing tone counts
 * as accent, and anything else, such as #ef4444, is returned as it is.
 */
export const FRAME_TONES = ['accent', 'green', 'amber', 'rose', 'violet'] as const;

/**
 * Keyed by the names above, so a tone added there without a colour here fails to compile.
 */
const BUILT_IN: Readonly<Record<(typeof FRAME_TONES)[number], string>> = {
  accent: '#6366f1',
  green: '#10b981',
  amber: '#f59e0b',
  rose: '#f43f5e',
  violet: '#8b5cf6',
};

export const PRESETS = `#ef4444 #f97316 #f59e0b #84cc16 #10b981 #14b8a6 #06b6d4 #3b82f6 #6366f1
  #8b5cf6 #d946ef #ec4899 #64748b #78716c #1f2937 #0ea5e9 #22c55e #eab308`.split(/\s+/);

export function resolveTone(tone: string | undefined): string {
  const name = FRAME_TONES.find((known) => known === (tone || 'accent'));
  return name ? BUILT_IN[name] : (tone ?? '');
}
