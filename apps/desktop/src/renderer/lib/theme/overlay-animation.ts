export const overlayEaseIn = [0.16, 1, 0.3, 1] as const;
export const overlayEaseOut = [0.7, 0, 0.84, 0] as const;

/** How something that fills the window comes and goes; durations are in seconds. */
export const overlayTransitionIn = { duration: 0.4, ease: overlayEaseIn } as const;
export const overlayTransitionOut = { duration: 0.3, ease: overlayEaseOut } as const;

/** The pose of the shell behind it. */
export const scaleBackValues = { scale: 0.92, y: 20, borderRadius: 16 } as const;
