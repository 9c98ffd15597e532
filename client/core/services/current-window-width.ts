import { computed, signal } from '@angular/core';
import { detectMobile } from './browser-detection';

const width = signal(window.innerWidth);
window.addEventListener('resize', () => width.set(window.innerWidth));

/** Width of the client's window in pixels. */
export const currentWindowWidth = width.asReadonly();

const isPhone = detectMobile(navigator.userAgent);

/**
 * One pane shows at a time: on every phone, however it is held, and in a window without room for two, as a page that is
 * enlarged to 400 % has. Then `<html>` has the class "narrow".
 */
export const isNarrow = computed(() => isPhone || width() < 700);
