import { OverlayContainer } from '@angular/cdk/overlay';
import { inject, Injectable } from '@angular/core';

import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';

/** What overlays must know of the theme: they lie outside the element that carries it. */
@Injectable({ providedIn: 'root' })
export class ActiveThemeService {
  private readonly overlays = inject(OverlayContainer);

  @persistedField(StorageKey.ActiveTheme) accessor theme: 'default' | 'dark' | undefined;
  private darkDialogs = 0;

  get isDark(): boolean {
    return this.theme === 'dark';
  }

  get className(): 'theme--dark' | 'theme--default' {
    return this.isDark ? 'theme--dark' : 'theme--default';
  }

  /** Marks the container of all overlays while a dialog is open; the returned function takes the mark back. */
  markOverlays(): () => void {
    const container = this.overlays.getContainerElement();
    if (!this.isDark) {
      if (!this.darkDialogs) container.classList.remove('theme--dark');
      return () => undefined;
    }
    this.darkDialogs++;
    container.classList.add('theme--dark');
    return () => {
      if (--this.darkDialogs === 0) container.classList.remove('theme--dark');
    };
  }
}
