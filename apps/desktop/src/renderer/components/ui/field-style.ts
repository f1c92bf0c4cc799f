/** What text fields and selects share, so that they line up in a form. */
export const FIELD = [
  'bg-input ring-line-strong placeholder:text-faint w-full rounded-md px-3 ring-1 ring-inset',
  'transition-shadow duration-100 disabled:cursor-not-allowed disabled:opacity-50',
  'focus:ring-accent focus:outline-accent/25 focus:outline-2 focus:outline-offset-0',
  'aria-invalid:ring-destructive aria-invalid:outline-destructive/25',
  // Phones zoom into a field whose text is smaller.
  'pointer-coarse:text-[16px]',
].join(' ');
