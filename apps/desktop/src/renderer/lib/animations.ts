// Animations of the overlays that cover the whole window. Durations are in seconds.

export const overlayEaseIn = [0.16, 1, 0.3, 1] as const;
export const overlayEaseOut = [0.7, 0, 0.84, 0] as const;
export const overlayTransitionIn = { duration: 0.4, ease: overlayEaseIn };
export const overlayTransitionOut = { duration: 0.3, ease: overlayEaseOut };

/** CSS that fades in an element whose opacity starts at 0. */
export const overlayFadeIn = {
  transition: `opacity ${overlayTransitionIn.duration}s cubic-bezier(${overlayTransitionIn.ease.join()})`,
};

/** The application behind an overlay is drawn with these values, so that it looks further away. */
export const scaleBackValues = { scale: 0.92, y: 20, borderRadius: 16 };
