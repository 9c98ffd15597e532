/** What Tab reaches. */
export const controls = 'button, a[href], input, textarea, [tabindex]:not([tabindex="-1"])';

/**
 * The element with which the keyboard presses a trigger: the trigger itself, else a control inside it.
 * A trigger without any becomes a button of its own.
 */
export function keyboardControlOf(trigger: HTMLElement): HTMLElement {
  const control = trigger.matches(controls) ? trigger : trigger.querySelector<HTMLElement>(controls);
  if (control) return control;
  trigger.tabIndex = 0;
  if (!trigger.hasAttribute('role')) trigger.setAttribute('role', 'button');
  trigger.addEventListener('keydown', (event) => {
    if (event.target !== trigger || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    trigger.click();
  });
  return trigger;
}

/** The control after this one in its dialog or on the page, else the one before it. */
export function neighbourOf(control: HTMLElement): HTMLElement | undefined {
  const scope = control.closest('[role="dialog"]') ?? document.body;
  const all = [...scope.querySelectorAll<HTMLElement>(controls)].filter(
    (one) => !one.matches(':disabled, [inert] *') && one.getClientRects().length > 0,
  );
  const at = all.indexOf(control);
  return all[at + 1] ?? all[at - 1];
}
