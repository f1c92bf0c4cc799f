/** `toFixed` alone rounds 1.005 down, since no double is exactly that. */
export const roundHalfUp = (value: number): number => Math.round(Number(value.toPrecision(12)));
const fixed = (value: number, decimals: number) =>
  (roundHalfUp(value * 10 ** decimals) / 10 ** decimals).toFixed(decimals);

export function fmtMs(ms: number): string {
  if (ms < 1000) return `${Math.round(ms)}ms`;
  if (ms < 60_000) return `${fixed(ms / 1000, ms < 10_000 ? 1 : 0)}s`;
  const seconds = Math.round(ms / 1000);
  const minutes = `${Math.floor(seconds / 60)}m`;
  return seconds % 60 === 0 ? minutes : `${minutes} ${seconds % 60}s`;
}

export function fmtTok(tokens: number): string {
  if (tokens < 1000) return String(tokens);
  if (tokens < 1_000_000) return `${fixed(tokens / 1000, tokens < 10_000 ? 1 : 0)}k`;
  return `${fixed(tokens / 1_000_000, 1)}M`;
}

export const fmtCost = (usd: number): string => (usd > 0 ? `$${fixed(usd, usd >= 0.01 ? 2 : 4)}` : '$0');

export const grouped = (count: number): string => count.toLocaleString('en-US');

/** Empty while no time has passed. */
export function fmtElapsed(seconds = 0): string {
  if (seconds <= 0) return '';
  const whole = Math.floor(seconds);
  return whole < 60 ? `${whole}s` : `${Math.floor(whole / 60)}m ${String(whole % 60).padStart(2, '0')}s`;
}
