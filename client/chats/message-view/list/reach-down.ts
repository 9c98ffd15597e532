const SWIPE = 10;

/** Calls back when the user wants to go further down, also from where the list ends and nothing moves any more. */
export function onReachDown(list: HTMLElement, reach: () => void): void {
  let touchedAt = 0;
  const follow = <K extends keyof HTMLElementEventMap>(
    name: K,
    isReaching: (event: HTMLElementEventMap[K]) => boolean,
  ) => list.addEventListener(name, (event) => isReaching(event) && reach(), { passive: true });
  // With the control key, the wheel zooms.
  follow('wheel', ({ deltaY, ctrlKey }) => deltaY > 0 && !ctrlKey);
  follow('keydown', ({ key }) => key === 'End' || key === 'PageDown');
  follow('touchstart', ({ touches }) => {
    touchedAt = touches[0].clientY;
    return false;
  });
  follow('touchmove', ({ touches }) => touchedAt - touches[0].clientY > SWIPE);
}
