import { cn } from '../cn.ts';

/** The product's mark: one fold of cloth, a broad stroke that turns into a narrow one. */
export function VeltoMark({ className, active }: { className?: string; active?: boolean }) {
  const pulse = active ? 'animate-[stroke-pulse_1.5s_steps(6)_infinite]' : undefined;
  return (
    <svg viewBox="0 0 16 16" fill="currentColor" aria-hidden className={cn('size-4', className)}>
      <path d="M1.2 2h4.9l3.2 8.1L7.9 14H6.1z" className={pulse} />
      <path
        d="M12.1 2h2.7l-4.1 10.2-1.35-3.35z"
        className={pulse}
        style={active ? { animationDelay: '0.5s' } : undefined}
      />
    </svg>
  );
}
