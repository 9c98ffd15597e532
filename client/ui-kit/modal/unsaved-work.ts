import { Location } from '@angular/common';
import { DestroyRef, effect, inject, Injectable } from '@angular/core';
import type { CanDeactivateFn } from '@angular/router';

import { askToStay } from '@base/leave-page';

import { BackLayers } from '../overlay/back-layers';
import { injectDialogs } from './dialogs';
import { LOSES_TEXT } from './form-care';

type Exists = () => boolean;

/** What the open page of the settings holds and has not saved. Whatever would lead away from the page asks here first. */
@Injectable({ providedIn: 'root' })
export class UnsavedWork {
  private readonly dialogs = injectDialogs();
  private exists: Exists | null = null;

  constructor() {
    addEventListener('beforeunload', (event) => {
      if (this.exists?.()) askToStay(event);
    });
  }

  /** Returns the function that gives it up. */
  keep(exists: Exists): () => void {
    this.exists = exists;
    return () => {
      if (this.exists === exists) this.exists = null;
    };
  }

  /** True at once, or when the user agrees to lose it. */
  async mayLeave(): Promise<boolean> {
    return !this.exists?.() || this.dialogs.confirm(LOSES_TEXT);
  }
}

/** For a page that is edited in place. While `exists`, nothing leads away from it unasked. */
export function keepUnsavedWork(exists: Exists): void {
  const [work, layers, location] = [inject(UnsavedWork), inject(BackLayers), inject(Location)];
  const giveUp = work.keep(exists);
  inject(DestroyRef).onDestroy(giveUp);
  // The browser has taken a step back before it can be asked about, so the step is for this layer first.
  effect((onCleanup) => {
    if (!exists()) return;
    const close = layers.open(() => {
      void work.mayLeave().then((isAgreed) => {
        if (!isAgreed) return;
        giveUp();
        close();
        location.back();
      });
    });
    onCleanup(close);
  });
}

/** Nobody can stay once the session has ended. */
export const unsavedWorkGuard: CanDeactivateFn<unknown> = (_page, _route, _state, { url }) =>
  /^\/(logout|start)\b/.test(url) || inject(UnsavedWork).mayLeave();
