/** A new message moves the others, and may end up under a finger that was on its way to another button. */
const REACTION_MS = 1500;

export const JUST_SHOWN = '✋ This had only just appeared, so nothing was decided. Read it, then press again.';

export interface Shown {
  /** When the platform had taken it; before that, the chat may show it already. */
  shownAt?: number;
}

export const isJustShown = ({ shownAt }: Shown): boolean =>
  // A clock that was set back must not keep the buttons dead.
  shownAt === undefined || Math.abs(Date.now() - shownAt) < REACTION_MS;
