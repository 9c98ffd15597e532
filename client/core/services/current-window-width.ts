import { signal } from '@angular/core';

const width = signal(window.innerWidth);
window.addEventListener('resize', () => width.set(window.innerWidth));

/** Width of the client's window in pixels. */
export const currentWindowWidth = width.asReadonly();
