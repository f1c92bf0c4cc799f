import { VeltoMark } from '@velto/ui';

/** Appears only when the start takes longer than a moment. */
export function SplashScreen() {
  return (
    <div aria-busy className="flex h-full items-center justify-center">
      <VeltoMark active className="text-ghost size-8 animate-[fade-in_0.4s_0.3s_backwards]" />
    </div>
  );
}
