import { Location } from '@angular/common';
import { effect, inject, Injectable } from '@angular/core';
import type { CanDeactivateFn } from '@angular/router';

import { BackLayers } from '../overlay/back-layers';
import { injectDialogs } from './dialogs';
import { FormCare, LOSES_TEXT } from './form-care';

/** Whatever would lead away from a page that is edited in place asks here first. */
@Injectable({ providedIn: 'root' })
export class UnsavedWork {
  private readonly dialogs = injectDialogs();
  private readonly page = inject(FormCare);

  constructor() {
    const [layers, location] = [inject(BackLayers), inject(Location)];
    // The browser steps back before anyone can ask. As a layer, this takes the step and asks first.
    effect((onCleanup) => {
      if (!this.page.isUnsaved()) return;
      const close = layers.open(() => {
        void this.mayLeave().then((isAgreed) => {
          if (!isAgreed) return;
          this.page.discard();
          close();
          location.back();
        });
      });
      onCleanup(close);
    });
  }

  /** True at once, or when the user agrees to lose it. */
  async mayLeave(): Promise<boolean> {
    return !this.page.isUnsaved() || this.dialogs.confirm(LOSES_TEXT);
  }
}

/** Nobody can stay once the session has ended. */
export const unsavedWorkGuard: CanDeactivateFn<unknown> = (_page, _route, _state, { url }) =>
  /^\/(logout|start)\b/.test(url) || inject(UnsavedWork).mayLeave();
